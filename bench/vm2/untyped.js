// Read as OD3 and as JavaScript; the twins stand in lines.lua.
function u1() {  // closures
  function counter(step) { var n = 0; return function() { n = (n + step) % 65521; return n; }; }
  var t = 0;
  for (var i = 0; i < 100000; i++) { var next = counter(i); for (var j = 0; j < 10; j++) t = (t + next()) % 65521; }
  return t;
}
function Point(x, y) { this.x = x; this.y = y; }
Point.prototype.plus = function(other) { return new Point((this.x + other.x) % 1000, (this.y + other.y) % 1000); };
function u2() {  // constructors and prototypes
  var p = new Point(1, 2), q = new Point(3, 5);
  for (var i = 0; i < 500001; i++) p = p.plus(q);
  return p.x * 1000 + p.y;
}
function u3() {  // properties
  var o = {a: 1, b: 2, c: 3, d: 4, e: 5, f: 6, g: 7, h: 8};
  for (var i = 0; i < 2000000; i++) { o.a = o.b + o.g; o.b = o.c; o.c = o.a % 97; o.h = o.h + 1; }
  return o.a + o.h;
}
function u4() {  // for in
  var o = {}, t = 0, i;
  for (i = 0; i < 200; i++) o["key" + i] = i;
  for (i = 0; i < 5000; i++) for (var k in o) t += o[k];
  return t;
}
function u5() {  // strings
  var t = 0;
  for (var r = 0; r < 3000; r++) {
    var s = "";
    for (var i = 0; i < 100; i++) s += i + ",";
    for (i = 0; i < s.length; i++) t = (t + s.charCodeAt(i)) % 65521;
  }
  return t;
}
function u6() {  // fractions in arrays
  var a = [], t = 0, i;
  for (i = 0; i < 1000; i++) a[i] = i / 8;
  for (var r = 0; r < 2000; r++) for (i = 1; i < 1000; i++) { a[i] = a[i] * 0.5 + a[i - 1] * 0.25; t += a[i]; }
  return Math.floor(t);
}
