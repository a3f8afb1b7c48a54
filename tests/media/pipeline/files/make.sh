#!/bin/bash
# Makes the files of this folder; needs ffmpeg. Picture N of each is a flat grey of luma 16 + 4 N above a red stripe.
set -e
cd "$(dirname "$0")"
film() {  # NAME SIZE OPTION...
    ffmpeg -v error -y -f lavfi -i "color=s=$2:r=25:d=2,geq=lum='if(lt(Y,H-8),16+4*N,63)':cb='if(lt(Y,H-4),128,102)':cr='if(lt(Y,H-4),128,240)'" \
        "${@:3}" -c:v libx264 -qp 4 -g 20 -sc_threshold 0 -b_strategy 0 -bitexact -map_metadata -1 "$1"
}
tone=(-f lavfi -i "sine=1000:r=48000:d=2")
film film.mp4 64x48 "${tone[@]}" -bf 2 -c:a aac -b:a 24k -movflags +faststart
film tail.mov 50x38 "${tone[@]}" -bf 0 -c:a libmp3lame -b:a 32k -colorspace bt470bg
packets() {  # STREAM OPTION...
    ffprobe -v error -select_streams "$@" -show_entries packet=pts_time,dts_time,size,pos -of csv=p=0 "$name" |
        grep . | cut -d, -f1-4
}
for name in film.mp4 tail.mov; do  # the player does not cut sound at its start
    { packets V && packets a -ignore_editlist 1; } | sort -t, -nk4 >"$name.packets"
done
