-- The twins of lines.od3 and untyped.js. Prints name, result and the least CPU time of each line that is named.
local function fib(n) if n<2 then return n end return fib(n-1)+fib(n-2) end
local P={} P.__index=P
function P:add(d) self.x=(self.x+d)&65535 return self.x end
local Point={} Point.__index=Point
local function newPoint(x,y) local p=setmetatable({},Point) p.x=x p.y=y return p end
function Point:plus(o) return newPoint((self.x+o.x)%1000,(self.y+o.y)%1000) end
local lines={
 c1=function() return fib(30) end,
 c2=function() local s,t=1,0 for i=1,2000000 do s=(s*16807)%2147483647 t=(t+s)%65521 end return t end,
 c3=function() local h=1 for i=0,4999999 do h=(h*31+i)&0xffffffff h=h~(h>>7) end return h end,
 c4=function() local c=0 for py=0,119 do for px=0,159 do local x,y,n=0.0,0.0,0 local a,b=px/80.0-1.5,py/60.0-1.0
   while n<100 and x*x+y*y<4.0 do x,y=x*x-y*y+a,2*x*y+b n=n+1 end c=c+n end end return c end,
 c5=function() local p=setmetatable({x=1},P) local t=0 for i=0,2999999 do t=(t+p:add(i))&65535 end return t end,
 c6=function() local a,c={},0 for i=0,999999 do a[i]=1 end
   for i=2,999999 do if a[i]==1 then c=c+1 for j=i*2,999999,i do a[j]=0 end end end return c end,
 c7=function() local o,t={},0 for i=0,999999 do local k="k"..(i%1000) o[k]=(o[k] or 0)+i end
   for i=0,999 do t=(t+o["k"..i])%65521 end return t end,
 c8=function() local l,t=nil,0 for i=0,1999999 do l={v=i,n=l}
   if i%1000==999 then while l do t=(t+l.v)%65521 l=l.n end end end return t end,
 c9=function() local t=0 for i=0,299999 do local ok,e=pcall(function() if i%3==0 then error(i,0) end t=t+1 end)
   if not ok then t=t+e%7 end end return t end,
 u1=function() local function counter(step) local n=0 return function() n=(n+step)%65521 return n end end
   local t=0 for i=0,99999 do local next=counter(i) for j=0,9 do t=(t+next())%65521 end end return t end,
 u2=function() local p,q=newPoint(1,2),newPoint(3,5) for i=0,500000 do p=p:plus(q) end return p.x*1000+p.y end,
 u3=function() local o={a=1,b=2,c=3,d=4,e=5,f=6,g=7,h=8}
   for i=1,2000000 do o.a=o.b+o.g o.b=o.c o.c=o.a%97 o.h=o.h+1 end return o.a+o.h end,
 u4=function() local o,t={},0 for i=0,199 do o["key"..i]=i end
   for i=1,5000 do for k in pairs(o) do t=t+o[k] end end return t end,
 u5=function() local t=0 for r=1,3000 do local s="" for i=0,99 do s=s..i.."," end
   for i=1,#s do t=(t+s:byte(i))%65521 end end return t end,
 u6=function() local a,t={},0 for i=1,1000 do a[i]=(i-1)/8 end
   for r=1,2000 do for i=2,1000 do a[i]=a[i]*0.5+a[i-1]*0.25 t=t+a[i] end end return math.floor(t) end,
}
for _,name in ipairs(arg) do
  local least,result=1e9
  for run=1,5 do local start=os.clock() result=lines[name]() least=math.min(least,(os.clock()-start)*1000) end
  print(name,result,least)
end
