function b1(){var s=1,t=0,i;for(i=0;i<1000000;i++){s=(s*16807)%2147483647;t=(t+s)%65521;}return t;}
function b2(){var o={a:1,b:2,c:3,d:4,e:5,f:6,g:7,h:8,i:9,j:10},i;for(i=0;i<500000;i++){o.a=o.b+o.j;o.b=o.c;o.c=o.a%97;o.h=o.h+1;}return o.a+o.h;}
function fib(n){return n<2?n:fib(n-1)+fib(n-2);}
function b3(){return fib(25);}
function P(x){this.x=x;}
P.prototype.get=function(d){return this.x+d;};
function b4(){var p=new P(3),t=0,i;for(i=0;i<400000;i++)t=(t+p.get(i))%65521;return t;}
function b5(){var s="",t=0,i,n;for(i=0;i<20000;i++)s+=i;n=s.length;for(i=0;i<n;i+=97)t=(t*31+s.charCodeAt(i))%65521;return t;}
function b6(){var a=[],s=1,t=0,i;for(i=0;i<20000;i++){s=(s*16807)%2147483647;a[i]=s;}a.sort(function(x,y){return x-y;});for(i=0;i<20000;i++)t=(t*31+a[i])%65521;return t;}
function b7(){var l=null,t=0,i;for(i=0;i<300000;i++){l={v:i,n:l};if(i%1000==999){while(l!=null){t=(t+l.v)%65521;l=l.n;}}}return t;}
function b8(){var a=[],c=0,i,j;for(i=0;i<200000;i++)a[i]=1;for(i=2;i<200000;i++)if(a[i]==1){c++;for(j=i*2;j<200000;j+=i)a[j]=0;}return c;}
function b9(){var t=0,i,w,s="the quick brown fox jumps over";for(i=0;i<30000;i++){w=s.split(" ");w[i%6]=w[i%6].toUpperCase();t=(t+w.join("-").length+w[2].charCodeAt(0))%65521;}return t;}
function b10(){var q=[],t=0,i;for(i=0;i<200;i++)q.push(i);for(i=0;i<6000;i++){q.push(q.shift());q.unshift(i);t=(t+q.splice(i%200,1)[0])%65521;}return t;}
function b11(){var b={x:0.5,y:0.25,a:0.1},i;for(i=0;i<200000;i++){b.a+=0.01;b.x=Math.abs(b.x*0.5+Math.sin(b.a));b.y=b.y*0.5+Math.cos(b.a);}return Math.floor(b.x*1000+b.y*100);}
function V(x,y){this.x=x;this.y=y;}
V.prototype.plus=function(o){return new V((this.x+o.x)%1000,(this.y+o.y)%1000);};
function b12(){var p=new V(1,2),d=new V(3,5),i;for(i=0;i<200000;i++)p=p.plus(d);return p.x+p.y;}
function b13(){var t=0,i,s;for(i=0;i<60000;i++){s="item"+(i%50)+"=value";t=(t+s.indexOf("=")+s.substring(2,6).length+(s.charAt(4)=="1"?1:0))%65521;}return t;}
