// The core classes at work. Read as OD3 and as JavaScript.
function rnd(s) { return (s * 16807) % 2147483647; }
function words(n) {
  var s = "", x = 1;
  for (var i = 0; i < n; i++) { x = rnd(x); s += x.toString(36) + (x % 11 == 0 ? ", " : " "); }
  return s;
}
function k1() {  // numbers sorted as text
  var a = [], s = 1, i, t = 0;
  for (i = 0; i < 100000; i++) { s = rnd(s); a[i] = s; }
  a.sort();
  for (i = 0; i < 100000; i += 7) t = (t * 31 + a[i]) % 65521;
  return t;
}
function k2() {  // a queue
  var q = [], i, t = 0;
  for (i = 0; i < 50000; i++) q.push(i);
  for (i = 0; i < 200000; i++) { var x = q.shift(); t = (t + x) % 65521; q.push(x + i); }
  return t;
}
function k3() {  // append and read
  var s = "", t = 0;
  for (var i = 0; i < 30000; i++) { s += String.fromCharCode(97 + i % 26); t = (t * 31 + s.charCodeAt(i >> 1)) % 65521; }
  return t + s.length;
}
function k4() {  // exec over a long text
  var text = words(60000), re = new RegExp("([a-z]+)([0-9]+)", "g"), m, t = 0;
  while ((m = re.exec(text)) != null) t = (t * 31 + m.index + m[2].length) % 65521;
  return t;
}
function k5() {  // replace, with a function and with groups
  var n = 0, r = words(60000).replace(new RegExp("[0-9]+", "g"), function(m) { n += m.length; return "#"; });
  r = r.replace(new RegExp("([a-z])#", "g"), "$1-");
  return n + r.length;
}
function k6() {  // split, substr, upper case, join
  var a = words(60000).split(" "), o = {}, i, t = 0;
  for (i = 0; i < a.length; i++) { var k = "k" + a[i].substr(0, 2).toUpperCase(); o[k] = (o[k] || 0) + 1; }
  for (i in o) t = (t + o[i] * i.length) % 65521;
  return t + a.join("/").length;
}
function k7() {  // splice, slice, concat, indexOf
  var a = [], i, b, t = 0;
  for (i = 0; i < 3000; i++) a.push(i);
  for (i = 0; i < 3000; i++) {
    b = a.splice((i * 7) % 2990, 5);
    a = a.slice(10).concat(b, a.slice(0, 10));
    t = (t + a.indexOf(i) + a[100]) % 65521;
  }
  return t;
}
function k8() {  // dates
  var t = 0;
  for (var i = 0; i < 60000; i++) {
    var d = new Date(i * 1e8);
    d.setMonth(d.getMonth() + 1);
    t = (t + d.getDate() * d.getDay() + d.getFullYear()) % 65521;
  }
  return t;
}
function k9() {  // number text both ways
  var t = 0;
  for (var i = 0; i < 300000; i++) t = (t + parseInt(i.toString(16), 16) + Math.round(Number(String(i / 8)))) % 65521;
  return t;
}
