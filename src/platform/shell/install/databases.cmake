# Runs at the end of an installation: writes the desktop entry, which names the program by its whole path, and tells
# the desktop about it and the type of file. A package (with DESTDIR) leaves that to the package's own tools.
get_filename_component(prefix "${CMAKE_INSTALL_PREFIX}" ABSOLUTE BASE_DIR "$ENV{PWD}")
set(program "${prefix}/bin/zindo-player")
set(share "$ENV{DESTDIR}${prefix}/share")
# A quoted argument has a backslash before these signs, and the entry's text doubles each backslash.
string(REGEX REPLACE "([\"`$])" "\\\\\\\\\\1" program "${program}")
set(runner)
if(program MATCHES "%")
  string(REPLACE "%" "%%" program "${program}")
  set(runner "env ")  # desktops look for a program before they read "%%" as one sign
endif()
configure_file("${CMAKE_CURRENT_LIST_DIR}/zindo-player.desktop.in" "${share}/applications/zindo-player.desktop" @ONLY
               FILE_PERMISSIONS OWNER_READ OWNER_WRITE GROUP_READ WORLD_READ)
if("$ENV{DESTDIR}" STREQUAL "")
  # Desktops look into the folders themselves where there is no list of icons. One that nobody keeps up to date would
  # hide what other programs add.
  set(icons)
  if(EXISTS "${share}/icons/hicolor/icon-theme.cache")
    set(icons "gtk-update-icon-cache;-q;-t;-f;${share}/icons/hicolor")
  endif()
  foreach(command IN ITEMS "update-mime-database;${share}/mime" "update-desktop-database;${share}/applications" "${icons}")
    if(NOT command)
      continue()
    endif()
    list(GET command 0 tool)
    find_program(found_${tool} ${tool})
    if(found_${tool})
      execute_process(COMMAND sh -c "umask 022; exec \"$0\" \"$@\"" ${command} ERROR_QUIET)  # all users read them
    else()
      message(WARNING "${tool} is missing: the desktop may not know the player until it has run.")
    endif()
  endforeach()
endif()
