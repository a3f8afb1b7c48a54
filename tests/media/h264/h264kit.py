# h264kit.py src W H N [420|422|400] [8|10] [flags i=interlaced n=noise blocks] [seed] > raw.yuv
# h264kit.py edit OP in.264 out.264        rewrite headers, keep the slice data (see streams.sh)
# h264kit.py paff PATTERN frame.264 top.264 bottom.264 out.264     F = frame picture, f = field pair
import sys,re
def src(w,h,n,c='420',d='8',fl='',seed='1'):
    s=int(seed);T=[]
    for k in 0,1:
        a=[]
        for i in range(65536): s=(s*1103515245+12345)&0x7fffffff; a.append(s>>16&255)
        N=bytes(a)
        for st in 1,256,2,512,1,256: a=[(a[i]+2*a[i-st]+a[i-2*st])>>2 for i in range(65536)]
        lo,hi=min(a),max(a); T.append([bytes((v-lo)*255//(hi-lo) for v in a[r*256:r*256+256])*((w>>8)+3) for r in range(256)])
    lut=lambda f: bytes(f(v) for v in range(256))
    for t in range(n):
        fade=256-24*max(0,5-abs(t%16-8)); tr=lut(lambda v:16+(v*fade*219>>16)),lut(lambda v:64+v//2)
        for p in range(1 if c=='400' else 3):
            sx=1+(p>0); sy=1+(p>0 and c=='420')
            for y in range(h//sy):
                u=2*t+(y&1)*('i' in fl); Y=y*sy
                r=T[p>0][(Y+u*3//4+p*37)%256][u*5//4%256:][:w//sx*sx][::sx]
                x,b=u*7//2%w//sx,u*2%h
                if b<=Y<b+48: r=(r[:x]+T[p==0][(Y*3-b+p*91)%256][:48//sx]+r[x+48//sx:])[:w//sx]
                r=bytearray(r.translate(tr[p>0]))
                if 'n' in fl:
                    for m in range(w//16):
                        if (m*m+m*(Y//16)+Y//16*3+t//3)%5<2: q=(Y*97+m*41+t*13+p*7)%65000; r[m*16//sx:(m+1)*16//sx]=N[q:q+16//sx]
                if d!='8':
                    q=bytearray(2*len(r)); q[0::2]=r.translate(lut(lambda v:v*4+(v*7&3)&255)); q[1::2]=r.translate(lut(lambda v:v>>6)); r=q
                sys.stdout.buffer.write(r)
class IO:                                  # one syntax description both reads (bits given) and writes
    def __init__(s,b=None): s.b,s.p,s.w=b,0,''
    def u(s,h,k,n=1):
        if s.b is None: s.w+=format(h[k],'0%db'%n)
        else: h[k]=int(s.b[s.p:s.p+n],2); s.p+=n
        return h[k]
    def ue(s,h,k):
        if s.b is None: x=bin(h[k]+1)[2:]; s.w+='0'*(len(x)-1)+x
        else: z=s.b.index('1',s.p)-s.p; h[k]=int(s.b[s.p+z:s.p+2*z+1],2)-1; s.p+=2*z+1
        return h[k]
    def se(s,h,k):
        if s.b is None: s.ue({0:2*h[k]-1 if h[k]>0 else -2*h[k]},0)
        else: v=s.ue(h,k); h[k]=(v+1)//2 if v&1 else -(v//2)
    def ops(s,h,k,end,nargs):              # [[op, argument...]...] closed by the op `end`
        L=[] if s.b else h[k]+[[end]]; i=0
        while 1:
            e={} if s.b else dict(enumerate(L[i])); i+=1
            if s.ue(e,0)==end: break
            for j in range(nargs(e[0])): s.ue(e,j+1)
            if s.b: L.append(list(e.values()))
        if s.b: h[k]=L
def sps(o,h):
    for k in 'prof','cons','lev': o.u(h,k,8)
    o.ue(h,'id')
    if h['prof'] in (100,110,122,244): o.ue(h,'cfi'); o.ue(h,'bdl'); o.ue(h,'bdc'); o.u(h,'byp'); assert not o.u(h,'scal')
    o.ue(h,'lfn'); t=o.ue(h,'poct')
    if t==0: o.ue(h,'lpoc')
    if t==1: o.u(h,'daz'); o.se(h,'onr'); o.se(h,'otb'); [o.se(h,'cyc%d'%i) for i in range(o.ue(h,'ncyc'))]
    o.ue(h,'nref'); o.u(h,'gaps'); o.ue(h,'w'); o.ue(h,'h')
    if not o.u(h,'fmo'): o.u(h,'mbaff')
    o.u(h,'d8')
def pps(o,h):
    o.ue(h,'id'); o.ue(h,'sps'); o.u(h,'cabac'); o.u(h,'bfpo'); o.ue(h,'nsg'); o.ue(h,'r0'); o.ue(h,'r1'); o.u(h,'wp'); o.u(h,'wb',2)
    o.se(h,'qp'); o.se(h,'qs'); o.se(h,'cqo'); o.u(h,'dbc'); o.u(h,'cip'); o.u(h,'red')
def slh(o,h,S,P):
    o.ue(h,'first'); T=o.ue(h,'type')%5; o.ue(h,'pps'); o.u(h,'fn',S['lfn']+4); f=not S['fmo'] and o.u(h,'field')
    if f: o.u(h,'bot')
    if h['nut']==5: o.ue(h,'idr')
    if S['poct']==0: o.u(h,'poc',S['lpoc']+4); P['bfpo'] and not f and o.se(h,'dpb')
    if S['poct']==1: o.se(h,'d0'); P['bfpo'] and not f and o.se(h,'d1')
    if T==1: o.u(h,'direct')
    n=[P['r0'],P['r1']]
    if T<2 and o.u(h,'ovr'): n=[o.ue(h,'n0'),T and o.ue(h,'n1')]
    for l in '01'[:(1,2,0)[T]]:
        if o.u(h,'mod'+l): o.ops(h,'ops'+l,3,lambda x:1)
    if P['wp'] and T==0 or P['wb']==1 and T==1:
        c=S.get('cfi',1); o.ue(h,'ld'); c and o.ue(h,'cd')
        for l in range(1+T):
            for i in range(n[l]+1):
                for q in 'yc'[:1+(c>0)]:
                    k='w%s%d_%d'%(q,l,i)
                    if o.u(h,k): [o.se(h,k+x) for x in ('wo' if q=='y' else 'wovp')]
    if h['nri']:
        if h['nut']==5: o.u(h,'noout'); o.u(h,'ltr')
        elif o.u(h,'adapt'): o.ops(h,'mmco',0,lambda x:(0,1,1,2,1,0,1)[x])
    if P['cabac'] and T<2: o.ue(h,'cinit')
    o.se(h,'qpd')
    if P['dbc'] and o.ue(h,'dbf')!=1: o.se(h,'dba'); o.se(h,'dbb')
def rd(fn):                                # -> S, P, pictures = lists of slices [header, slice data bits]
    S,P,L={},{},[]
    for n in re.split(b'\0\0\0?\1',open(fn,'rb').read())[1:]:
        t=n[0]&31; b=bin(int.from_bytes(b'\1'+n[1:].replace(b'\0\0\3',b'\0\0'),'big'))[3:].rstrip('0'); o=IO(b)
        if t==7: sps(o,S); S['tail']=b[o.p:]
        if t==8: pps(o,P); P['tail']=b[o.p:]
        if t in (1,5):
            h={'nut':t,'nri':n[0]>>5}; slh(o,h,S,P)
            if not h['first']: L.append([])
            L[-1].append([h,b[-(-o.p//8)*8 if P['cabac'] else o.p:]])
    return S,P,L
def nal(t,b):
    b+='0'*(-len(b)%8); r=int('1'+b,2).to_bytes(len(b)//8+1,'big')[1:]
    return b'\0\0\0\1'+bytes([t])+re.sub(b'\0\0(?=[\0-\3])',b'\0\0\3',r)
def wr(fn,S,P,L):
    f=open(fn,'wb')
    for t,g,h in (0x67,sps,S),(0x68,pps,P): o=IO(); g(o,h); f.write(nal(t,o.w+h['tail']))
    for p in L:
        for h,d in p: o=IO(); slh(o,h,S,P); f.write(nal(h['nri']<<5|h['nut'],o.w+'1'*(-len(o.w)%8 if P['cabac'] else 0)+d))
def edit(op,a,b):
    S,P,L=rd(a); M=16<<S['lfn']; out=[]; base=fno=pfn=msb=lsb=k=0
    if op=='poc1': m=16<<S['lpoc']; S.update(poct=1,daz=0,onr=-3,otb=1,ncyc=2,cyc0=3,cyc1=5)
    if op=='wb1': P['wb']=1
    if op=='d4': S['d8']=0                 # direct prediction for each 4x4 block
    if op in ('ltr','mmco5','gaps','gapsw'): S.update(nref=4,gaps=int(op[0]=='g'),tail='001')     # no crop, no VUI
    if op=='gaps': S['lfn']=4
    for i,p in enumerate(L):
        H=p[0][0]; k=0 if H['nut']==5 else k+1; mm=[]
        if k==0: fno=pfn=msb=lsb=base=0
        if op=='aso': p=p[::-1] if i&1 else p[1:]+p[:1]
        if op[0]=='g' and k%7 in (3,4): continue
        if op=='poc1':                     # same order counts: d0 = wanted - expected
            q=H['poc']; msb+=m*((q<lsb and lsb-q>=m//2)-(q>lsb and q-lsb>m//2)); fno+=M*(pfn>H['fn']); pfn=H['fn']
            A=fno+pfn-(not H['nri']); d0=msb+q-(A>0 and (A-1)//2*8+(3,8)[(A-1)%2])+3*(not H['nri'])
            if H['nri']: lsb=q
        if op=='ltr': mm={3:[[4,3],[3,0,0]],5:[[1,3],[6,1]],8:[[2,0]],10:[[1,1],[3,0,2]],13:[[4,2]],15:[[3,0,1]]}.get(k,[])
        if op=='mmco5' and k%6==5: mm=[[5]]
        for h,d in p:
            if op=='poc1': h.update(d0=d0,d1=0)
            if op=='wb1' and h['type']%5==1:
                h.update(ld=5,cd=4)
                for l in 0,1:
                    for j in range(32): y,c='wy%d_%d'%(l,j),'wc%d_%d'%(l,j); h.update({y:(i+j)%3>0,y+'w':32+(i*5+j*3+l)%13-6,y+'o':(i+j)%9-4,
                        c:(i+l)%2,c+'w':16+(i+j)%5-2,c+'o':j%4-1,c+'v':15+l,c+'p':2-l})
            if mm: h.update(adapt=1,mmco=mm)
            if op=='mmco5': h['fn']=(h['fn']-base)%M
            if op=='gaps': h['fn']=k
            if op=='ltr' and k in (6,7,11,12,16,17): h.update(mod0=1,ops0=[[2,2 if 9<k<13 else 1]]+[[0,0]]*(k&1))
            if op[0]=='g' and k%7==5: h.update(mod0=1,ops0=[[0,2]])
        if op=='mmco5' and mm: base=(base+H['fn'])%M
        out.append(p)
    wr(b,S,P,out)
def paff(pat,fr,a,b,out):
    S,P,F=rd(fr); A,B=rd(a)[2],rd(b)[2]; o=[]
    if S['fmo']: S.update(fmo=0,mbaff=0,h=(S['h']+1)//2-1)
    for i,p in enumerate(F):
        H=p[0][0]
        if pat[i%len(pat)]=='F': o.append([[dict(h,field=0),d] for h,d in p])
        else:
            for t,q in (0,A[i]),(1,B[i]):
                o.append([[dict(h,field=1,bot=t,poc=H['poc']+t,fn=H['fn'],adapt=0,nut=h['nut'] if not t else 1),d] for h,d in q])
    wr(out,S,P,o)
if __name__=='__main__': v=sys.argv[2:]; src(*map(int,v[:3]),*v[3:]) if sys.argv[1]=='src' else globals()[sys.argv[1]](*v)
