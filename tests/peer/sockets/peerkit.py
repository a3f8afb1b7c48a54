# A second end of the peer protocol for tests: sessions over loopback, packets read and written chunk by chunk.
# python3 peerkit.py serve PORT      accepts sessions, prints each chunk, acknowledges data, answers "connect" with success
import hashlib,hmac,os,socket,struct,sys,time
from cryptography.hazmat.primitives.ciphers import Cipher,algorithms,modes
HANDSHAKE=b'Zindo peer key 1'                                    # both ends need the same 16 characters
def pi(n):                                                       # pi * 2^n, for the primes of RFC 2409 and RFC 3526
    def at(x):
        t=(1<<n+64)//x; s=t; k=3
        while t: t//=-x*x; s+=t//k if t>0 else -(-t//k); k+=2
        return s
    return (16*at(5)-4*at(239))>>64
P={g:(1<<n)-(1<<n-64)-1+((pi(n-130)+k)<<64) for g,n,k in ((2,1024,129093),(5,1536,741804),(14,2048,124476))}
num=lambda v:v.to_bytes((v.bit_length()+7)//8,'big')             # no leading zero bytes
mac=lambda k,d:hmac.new(k,d,'sha256').digest()
def vlu(v):
    b=bytes([v&127]); v>>=7
    while v: b=bytes([v&127|128])+b; v>>=7
    return b
def unvlu(b,p=0):
    v=0
    while b[p]&128: v=v<<7|b[p]&127; p+=1
    return v<<7|b[p],p+1
field=lambda b:vlu(len(b))+b
opt=lambda t,v=b'':field(vlu(t)+v)
def opts(b):
    p=0; o=[]
    while p<len(b):
        n,p=unvlu(b,p)
        if n==0: break
        t,q=unvlu(b,p); o.append((t,b[q:p+n])); p+=n
    return o,b[p:]
def checksum(b):
    s=sum(struct.unpack('>%dH'%(len(b)//2),b[:len(b)&~1]))+(b[-1] if len(b)&1 else 0)
    s=(s>>16)+(s&65535); return ~(s+(s>>16))&65535
aes=lambda k:Cipher(algorithms.AES(k[:16]),modes.CBC(bytes(16)))
def scramble(sid,c): return bytes((sid>>8*i&255)^c[i]^c[4+i] for i in range(4))+c
def seal(key,sid,plain):
    plain+=b'\xff'*(-(len(plain)+2)%16); e=aes(key).encryptor()
    return scramble(sid,e.update(struct.pack('>H',checksum(plain))+plain))
def unseal(key,c):
    d=aes(key).decryptor().update(c); return d[2:] if len(d)>2 and checksum(d[2:])==d[0]<<8|d[1] else None
def chunk(t,b=b''): return struct.pack('>BH',t,len(b))+b
def chunks(b):
    p=0
    while p+3<=len(b):
        t,n=struct.unpack('>BH',b[p:p+3])
        if p+3+n>len(b): return
        yield t,b[p+3:p+3+n]; p+=3+n
class Session:
    def __init__(s,peer,sid,addr): s.peer,s.sid,s.addr,s.far,s.keys,s.first=peer,sid,addr,0,None,False; s.inbox=[]
    def derive(s,own,far,y):
        S=num(pow(y,s.peer.x,P[2])); s.keys=[mac(S,mac(far,own)),mac(S,mac(own,far))]; s.nonces=mac(S,own),mac(S,far)
    def send(s,*c,flags=None): s.peer.put(s.addr,s.keys[0],s.far,(1 if s.first else 2) if flags is None else flags,b''.join(c))
    def recv(s,wait=2):
        end=time.time()+wait
        while not s.inbox and time.time()<end: s.peer.step(.05)
        return s.inbox.pop(0) if s.inbox else None
class Peer:
    def __init__(s,port=0,server=False,secret=None,drop=lambda n:False):
        s.u=socket.socket(socket.AF_INET,socket.SOCK_DGRAM); s.u.bind(('127.0.0.1',port)); s.port=s.u.getsockname()[1]
        s.x=int.from_bytes(secret or os.urandom(16),'big'); s.cert=(opt(10) if server else b'')+opt(0x1d,b'\2'+num(pow(2,s.x,P[2])))
        s.id=hashlib.sha256(s.cert).digest(); s.sessions={}; s.tags={}; s.cookie=os.urandom(64); s.drop=drop; s.n=0
    def put(s,addr,key,sid,mode,body):
        s.n+=1
        if not s.drop(s.n): s.u.sendto(seal(key,sid,bytes([8|mode])+struct.pack('>H',int(time.time()*250)&65535)+body),addr)
    def hello(s,addr,disc): t=os.urandom(16); s.tags[t]=0; s.put(addr,HANDSHAKE,0,3,chunk(0x30,field(disc)+t)); return t
    def connect(s,addr,disc):
        t=s.hello(addr,disc); end=time.time()+3
        while time.time()<end:
            s.step(.05); k=s.tags[t]
            if k and k.keys: return k
    def step(s,wait):
        s.u.settimeout(wait)
        try: d,addr=s.u.recvfrom(5000)
        except socket.timeout: return
        if len(d)<20: return
        sid=sum((d[i]^d[4+i]^d[8+i])<<8*i for i in range(4)); k=s.sessions.get(sid); b=unseal(k.keys[1],d[4:]) if k and k.keys else None
        start=b is None
        if start: b=unseal(HANDSHAKE,d[4:])
        if not b: return
        p=1+2*(b[0]>>3&1)+2*(b[0]>>2&1)
        for t,c in chunks(b[p:]):
            if not start: k.inbox.append((t,c)); continue
            if t==0x30:
                n,q=unvlu(c); tag=c[q+n:]; o=dict(opts(c[q:q+n])[0])
                if o.get(15)==s.id or 15 not in o and 10 in o and s.cert[0]==1: s.put(addr,HANDSHAKE,0,3,chunk(0x70,field(tag)+field(s.cookie)+s.cert))
            elif t==0x70:
                n,q=unvlu(c); tag=c[q:q+n]; n,r=unvlu(c,q+n); ck,cert=c[r:r+n],c[r+n:]
                if s.tags.get(tag)==0:
                    k=s.tags[tag]=Session(s,len(s.sessions)+2,addr); s.sessions[k.sid]=k; k.first=True; k.y=int.from_bytes(dict(opts(cert)[0])[0x1d][1:],'big')
                    k.own=opt(0x1d,b'\2')+opt(14,os.urandom(64))+opt(0x1a,b'\2\x0a')+opt(0x1e,b'\2')
                    s.put(addr,HANDSHAKE,0,3,chunk(0x38,struct.pack('<I',k.sid)+field(ck)+field(s.cert)+field(k.own)+b'X'))
            elif t==0x38:
                n,q=unvlu(c,4); ck=c[q:q+n]; n,r=unvlu(c,q+n); cert=c[r:r+n]; n,q=unvlu(c,r+n); far=c[q:q+n]
                if ck!=s.cookie: continue
                k=Session(s,len(s.sessions)+2,addr); s.sessions[k.sid]=k; k.far,=struct.unpack('<I',c[:4]); k.cert=cert
                own=opt(0x1a,b'\0\0')+opt(0x1e,b'\0')+opt(14,os.urandom(64)); k.derive(own,far,int.from_bytes(dict(opts(cert)[0])[0x1d][1:],'big'))
                s.put(addr,HANDSHAKE,k.far,3,chunk(0x78,struct.pack('<I',k.sid)+field(own)+b'X'))
            elif t==0x78 and k and not k.keys: k.far,=struct.unpack('<I',c[:4]); n,q=unvlu(c,4); k.derive(k.own,c[q:q+n],k.y)
def data(flow,seq,text,flags=0,behind=1,metadata=None,answers=None):   # a user data chunk; metadata: stream id; answers: flow id
    o=b'' if metadata is None else opt(0,b'TC\4'+vlu(metadata))+(b'' if answers is None else opt(10,vlu(answers)))+b'\0'
    return chunk(0x10,bytes([flags|(0x80 if o else 0)])+vlu(flow)+vlu(seq)+vlu(behind)+o+text)
def ack(flow,seq,kib=127): return chunk(0x51,vlu(flow)+vlu(kib)+vlu(seq))
text=lambda t:struct.pack('>H',len(t))+t
OK=b'\x14'+bytes(4)+b'\2'+text(b'_result')+b'\0'+struct.pack('>d',1)+b'\5\3'+text(b'code')+b'\2'+text(b'NetConnection.Connect.Success')+text(b'level')+b'\2'+text(b'status')+b'\0\0\t'
if __name__=='__main__':
    s=Peer(int(sys.argv[2]),True)
    while 1:
        s.step(1)
        for k in list(s.sessions.values()):
            while k.inbox:
                t,b=k.inbox.pop(0); print(k.sid,'%02x'%t,b.hex(),flush=True)
                if t==1: k.send(chunk(0x41,b))
                if t==0x0c: k.send(chunk(0x4c))
                if t==0x10:
                    f,q=unvlu(b,1); n,q=unvlu(b,q); k.send(ack(f,n))
                    if b'connect' in b: k.send(data(2,1,OK,metadata=0,answers=f))
