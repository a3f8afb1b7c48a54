#!/bin/bash
# Makes the files of this folder; needs ffmpeg. Picture N of each is a flat grey of luma 16 + 4 N above a red stripe.
set -e
cd "$(dirname "$0")"
film() {  # NAME SIZE OPTION...
    ffmpeg -v error -y -f lavfi -i "color=s=$2:r=${rate:-25}:d=${length:-2},geq=lum='if(lt(Y,H-8),16+4*N,63)':cb='if(lt(Y,H-4),128,102)':cr='if(lt(Y,H-4),128,240)'" \
        "${@:3}" -c:v libx264 -qp 4 -g 20 -sc_threshold 0 -b_strategy 0 -bitexact -map_metadata -1 "$1"
}
tone=(-f lavfi -i "sine=1000:r=48000:d=2")
film film.mp4 64x48 "${tone[@]}" -bf 2 -c:a aac -b:a 24k -movflags +faststart
film tail.mov 50x38 "${tone[@]}" -bf 0 -c:a libmp3lame -b:a 32k -colorspace bt470bg
# Behind each key frame come pictures that build on those before it.
film open.mp4 64x48 -bf 2 -x264-params open-gop=1
# From the middle of pictures that build on each other, and told to be shown before they are decoded. It is silent up
# to picture 40.
film whole.mp4 64x48 "${tone[@]}" -af "volume=0:enable='lt(t,1.6)'" -bf 2 -c:a aac -b:a 24k
ffmpeg -v error -y -ss 1.32 -i whole.mp4 -c copy -bitexact -movflags negative_cts_offsets cut.mp4
rm whole.mp4
# One picture a second for 4 seconds, and 6 seconds of silence.
rate=1 length=4 film slides.mp4 64x48 -f lavfi -i "anullsrc=r=48000:cl=mono:d=6" -bf 2 -c:a aac
packets() {  # STREAM
    ffprobe -v error -select_streams "$1" -show_entries packet=pts_time,dts_time,size,pos -of csv=p=0 "$name" |
        grep . | cut -d, -f1-4
}
for name in film.mp4 tail.mov cut.mp4; do
    { packets V && packets a; } | sort -t, -nk4 >"$name.packets"
done
