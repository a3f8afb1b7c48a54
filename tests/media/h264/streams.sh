set -e; K="python3 ${0%/*}/h264kit.py"          # run in an empty folder
$K src 176 144 40 >p.yuv; $K src 176 144 40 420 8 i >i.yuv; $K src 176 144 10 420 8 n >n.yuv; $K src 176 144 40 422 8 i >q.yuv
$K src 176 144 40 400 >g.yuv; $K src 176 144 8 420 10 >t.yuv; $K src 176 144 8 422 10 >u.yuv; $K src 176 288 24 420 8 i >F.yuv
python3 - <<'E'
d=open('F.yuv','rb').read(); f=[open(n,'wb') for n in ('A.yuv','B.yuv')]; o=y=0       # the two fields of every frame
while o<len(d): w=176 if o%76032<50688 else 88; f[y&1].write(d[o:o+w]); o+=w; y+=1
E
x(){ n=$1; i=$2; shift 2; x264 --no-asm --threads 1 --no-scenecut --fps 25 --quiet --input-res 176x144 "$@" -o $n.264 $i.yuv 2>/dev/null; }
x intra p --keyint 1 --no-cabac --no-8x8dct --no-deblock --qp 30
x base p --profile baseline --ref 4 --slices 3 --qp 30
x main p --profile main --bframes 3 --b-adapt 0 --direct temporal --weightp 0 --qp 28
x high p --preset slower --crf 26
x cavlc p --no-cabac --bframes 2 --crf 22 --partitions all --ref 5
x cip n --constrained-intra --slice-max-size 900 --deblock 3:-2 --crf 26 --partitions all --chroma-qp-offset 5
x pcm n --qp 4 --no-psy --bframes 2
x pcmv n --qp 4 --no-psy --bframes 2 --no-cabac
x cqm p --cqm jvt --crf 20
x mbaff i --tff --preset slower --crf 26
x mbaffv i --bff --no-cabac --slices 4 --bframes 2 --crf 24 --constrained-intra --direct temporal
x mono g --input-csp i400 --output-csp i400 --crf 24
x h422 q --input-csp i422 --output-csp i422 --crf 24 --bframes 2
x h422i q --input-csp i422 --output-csp i422 --crf 24 --tff --bframes 2
x ten t --input-depth 10 --output-depth 10 --keyint 1 --qp 20
x ten422 u --input-csp i422 --output-csp i422 --input-depth 10 --output-depth 10 --keyint 1 --qp 16 --no-cabac
x lossless p --qp 0
x r3 p --bframes 0 --weightp 0 --ref 3 --qp 30 --keyint 40
x r1 p --bframes 0 --weightp 0 --ref 1 --qp 30 --keyint 40
for f in F:288 Fi:288 A:144 B:144; do n=${f%:*}
 x $n ${n%i} --input-res 176x${f#*:} $([ $n = Fi ] && echo --tff) --no-cabac --bframes 2 --b-adapt 0 --b-pyramid none --weightp 0 --ref 2 --qp 26 --no-8x8dct; done
for o in aso:base poc1:main wb1:main ltr:r3 mmco5:r1 gaps:r1; do $K edit ${o%:*} ${o#*:}.264 ${o%:*}.264; done
$K edit wb1 mbaffv.264 wb1i.264
$K paff f F.264 A.264 B.264 paff.264; $K paff FfFff F.264 A.264 B.264 pafx.264; $K paff FfFff Fi.264 A.264 B.264 pafm.264
for d in temporal spatial; do                   # small blocks in the co-located pictures
 x b$d i --profile main --bframes 2 --b-adapt 0 --direct $d --weightp 0 --qp 16 --partitions all --subme 7 --no-psy
 $K edit d4 b$d.264 d4$d.264; done
for f in Fi:288 A:144 B:144; do n=${f%:*}
 x t$n ${n%i} --input-res 176x${f#*:} $([ $n = Fi ] && echo --tff) --no-cabac --bframes 2 --b-adapt 0 --b-pyramid none --weightp 0 --ref 2 --qp 26 --no-8x8dct --direct temporal; done
$K paff FfFff tFi.264 tA.264 tB.264 paft.264
python3 -B ${0%/*}/cabac_fields.py >pafc.264
