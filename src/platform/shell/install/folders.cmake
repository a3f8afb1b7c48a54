# Runs first in an installation: the folders that are not there yet are open to all users, whatever rights an
# administrator's new files have.
get_filename_component(prefix "${CMAKE_INSTALL_PREFIX}" ABSOLUTE BASE_DIR "$ENV{PWD}")
foreach(folder "" bin share share/applications share/icons share/icons/hicolor share/icons/hicolor/scalable
               share/icons/hicolor/scalable/apps share/mime share/mime/packages)
  set(path "$ENV{DESTDIR}${prefix}/${folder}")
  if(NOT EXISTS "${path}")
    file(MAKE_DIRECTORY "${path}")
    file(CHMOD "${path}" PERMISSIONS OWNER_READ OWNER_WRITE OWNER_EXECUTE GROUP_READ GROUP_EXECUTE WORLD_READ
                                     WORLD_EXECUTE)
  endif()
endforeach()
