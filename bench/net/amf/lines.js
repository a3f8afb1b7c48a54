// The values of amf_bench as CBOR, in Duktape: name, milliseconds to write, milliseconds to read; best of five.
var makers = {
    records: function() {
        var all = [];
        for (var i = 0; i < 20000; i++) {
            all.push({id: i, name: "item " + i, x: i * 0.5, on: i % 2 == 0, kind: "k" + i % 10});
        }
        return all;
    },
    numbers: function() {
        var all = [];
        for (var i = 0; i < 300000; i++) all.push(i * 0.1);
        return all;
    },
    words: function() {
        var all = [];
        for (var i = 0; i < 200000; i++) all.push("w" + i * 7919 % 5000);
        return all;
    },
    tree: function() {
        function grow(levels) {
            return levels ? {l: grow(levels - 1), r: grow(levels - 1)} : {v: 1};
        }
        return grow(15);
    }
};

function best(work) {
    var least = Infinity;
    for (var i = 0; i < 5; i++) {
        var start = performance.now();
        work();
        least = Math.min(least, performance.now() - start);
    }
    return least;
}

for (var name in makers) {
    var value = makers[name](), bytes = CBOR.encode(value);
    print(name, best(function() { CBOR.encode(value); }), best(function() { CBOR.decode(bytes); }));
}
