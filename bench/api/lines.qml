// The lines of api_bench in Qt Quick, whose scripts drive native objects in the same way.
import QtQuick

Canvas {
  id: root
  width: 512
  height: 512
  renderStrategy: Canvas.Immediate
  signal tick(int frame)

  Component { id: box; Item { width: 10; height: 10 } }

  function run(name, work) {
    var least = 1e9;
    for (var k = 0; k < 5; k++) {
      var start = Date.now();
      work();
      least = Math.min(least, Date.now() - start);
    }
    console.log(name, least);
  }

  Component.onCompleted: {
    run("make", () => {
      var made = [];
      for (var i = 0; i < 10000; i++) made.push(box.createObject(root));
      made.forEach(o => o.destroy());
    });
    var items = [];
    for (var i = 0; i < 2000; i++) items.push(box.createObject(root));
    run("set", () => {
      for (var r = 0; r < 100; r++) {
        for (var i = 0; i < 2000; i++) {
          var o = items[i];
          o.x = r + i;
          o.y = r * 2;
          o.rotation = r;
          o.opacity = r % 10 / 10;
        }
      }
    });
    run("read", () => {
      var sum = 0;
      for (var r = 0; r < 100; r++) {
        for (var i = 0; i < 2000; i++) {
          var o = items[i];
          sum += o.x + o.y + o.width;
        }
      }
    });
    items.forEach(o => root.tick.connect(frame => { o.x = frame; }));
    run("frame", () => { for (var r = 0; r < 100; r++) root.tick(r); });
    run("move", () => {
      var parents = [box.createObject(root), box.createObject(root)];
      for (var r = 0; r < 20; r++) for (var i = 0; i < 2000; i++) items[i].parent = parents[r % 2];
    });
    run("map", () => { for (var i = 0; i < 200000; i++) items[i % 2000].mapToItem(root, 1, 2); });
    requestPaint();
  }

  onPaint: {
    var data = getContext("2d").createImageData(512, 512).data;
    run("pixels", () => {
      var sum = 0;
      for (var i = 0; i < 262144; i++) {
        data[i * 4] = i & 255;
        sum += data[i * 4];
      }
    });
    Qt.quit();
  }
}
