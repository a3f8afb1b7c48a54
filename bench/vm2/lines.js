// The twins of lines.od3, for Node.js.
class P {
  constructor(a) { this.x = a; this.v = 0.5; this.n = a; }
  step(d) { this.x += this.v * d; if (this.x > 100) this.v = -this.v; if (this.x < 0) this.v = -this.v; }
  fib(k) { if (k < 2) return k; return this.fib(k - 1) + this.fib(k - 2); }
}
function t1() { var s = 1; for (var i = 0; i < 20000000; i++) s = (s * 16807 + i) & 0x7fffffff; return s; }
function t2() { return new P(1).fib(32); }
function t3() {
  var v = new Array(8192).fill(0), c = 0, i, j, r;
  for (r = 0; r < 2000; r++) {
    c = 0;
    for (i = 0; i < 8192; i++) v[i] = 1;
    for (i = 2; i < 8192; i++) if (v[i] != 0) { c++; for (j = i + i; j < 8192; j += i) v[j] = 0; }
  }
  return c;
}
function t4() {
  var c = 0;
  for (var a = 0; a < 600; a++) for (var b = 0; b < 600; b++) {
    var x = 0, y = 0, p = a / 200 - 2, q = b / 300 - 1, k = 0;
    while (k < 200 && x * x + y * y < 4) { var t = x * x - y * y + p; y = 2 * x * y + q; x = t; k++; }
    c += k;
  }
  return c;
}
function t5() {
  var a = [], o, i, r, s = 0;
  for (i = 0; i < 1000; i++) a[i] = new P(i % 100);
  for (r = 0; r < 10000; r++) for (i = 0; i < 1000; i++) { o = a[i]; o.step(0.1); }
  for (i = 0; i < 1000; i++) s += a[i].x;
  return s * 1000 | 0;
}
function t6() {
  var n = 300, i, j, k, s, a = new Array(n * n).fill(0), b = new Array(n * n).fill(0), c = new Array(n * n).fill(0);
  for (i = 0; i < n * n; i++) { a[i] = i % 7; b[i] = i % 5; }
  for (i = 0; i < n; i++) for (j = 0; j < n; j++) {
    s = 0;
    for (k = 0; k < n; k++) s += a[i * n + k] * b[k * n + j];
    c[i * n + j] = s;
  }
  return c[n * n - 1] + c[777];
}
function t7() {
  var s = "", h = 7, i, r;
  for (i = 0; i < 1000; i++) s += String.fromCharCode(97 + i % 26);
  for (r = 0; r < 20000; r++) for (i = 0; i < s.length; i++) h = (h * 31 + s.charCodeAt(i)) & 0xffffff;
  return h;
}
function t8() {
  var s = 1, o = {a: 1, b: 2}, i;
  for (i = 0; i < 5000000; i++) { s = (s * 7 + i) % 65521; o.a = o.b + 1; o.b = o.a % 97; }
  return s + o.a;
}
function t9() {
  var c = 0;
  function f(i) { if (i % 3 == 0) throw i; }
  for (var i = 0; i < 100000; i++) try { f(i); } catch (e) { c += e % 5; }
  return c;
}

class Square {
  side = 1;
  get size() { return this.side * this.side; }
  grow(by) { this.side = (this.side + by) & 63; }
}
class Disc {
  radius = 1;
  get size() { return 3 * this.radius * this.radius; }
  grow(by) { this.radius = (this.radius + by) % 32; }
}
function m1() {
  var all = [], sum = 0;
  for (var i = 0; i < 100; i++) all.push(i % 3 ? new Square() : new Disc());
  for (var r = 0; r < 30000; r++) for (i = 0; i < all.length; i++) { var f = all[i]; f.grow(i); sum += f.size; }
  return sum;
}
function m2() {
  var sum = 0;
  for (var i = 0; i < 5000000; i++) sum += Math.floor(Math.sqrt(i) * Math.PI) + Math.max(Math.abs(i - 99), 7) % 10;
  return sum % 65521;
}
class Tree {
  constructor(depth) { this.left = depth ? new Tree(depth - 1) : null; this.right = depth ? new Tree(depth - 1) : null; }
  count() { return this.left ? 1 + this.left.count() + this.right.count() : 1; }
}
function m3() { var n = 0; for (var i = 0; i < 100; i++) n += new Tree(13).count(); return n; }
function quickSort(a, low, high) {
  var i = low, j = high, pivot = a[(low + high) >> 1];
  while (i <= j) {
    while (a[i] < pivot) i++;
    while (a[j] > pivot) j--;
    if (i <= j) { var t = a[i]; a[i++] = a[j]; a[j--] = t; }
  }
  if (low < j) quickSort(a, low, j);
  if (i < high) quickSort(a, i, high);
}
function m4() {
  var a = [], s = 1;
  for (var i = 0; i < 500000; i++) { s = (s * 1103 + 12345) & 0xffffff; a.push(s); }
  quickSort(a, 0, a.length - 1);
  return a[250000];
}
