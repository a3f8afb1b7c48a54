// Writes the Unicode 5.1 tables of the font engine. The output is committed, so a build needs none of this.
//
//   npm pack @unicode/unicode-5.1.0 && tar xzf unicode-*.tgz && apt-get install unicode-data
//   node tools/fonts/make_unicode_tables.mjs package /usr/share/unicode > src/fonts/unicode/tables.inc
//
// Widths and decompositions, which the package lacks, come from the newer database, for the characters of 5.1.
// So do emoji, and those are of today.
import fs from 'node:fs';
import path from 'node:path';

const [data, database] = process.argv.slice(2).map((folder) => path.resolve(folder));
const END = 0x110000;
const load = async (file) => (await import(`${data}/${file}.mjs`)).default;
const hex = (number) => '0x' + (number >>> 0).toString(16).toUpperCase();
const words = (text) => text.trim().split(/\s+/);

// For each code point the place in `names` of the value that it has, else `otherwise`.
async function property(name, names, otherwise = 0) {
  const values = new Uint8Array(END).fill(otherwise);
  for (const [number, value] of words(names).entries()) {
    if (value === '-') continue;
    for (const range of await load(`${name}/${value}/ranges`)) values.fill(number, range.begin, range.end);
  }
  return values;
}

function* rows(file) {
  for (const line of fs.readFileSync(`${database}/${file}`, 'utf8').split('\n')) {
    const fields = line.split('#')[0].split(';').map((field) => field.trim());
    if (fields.length < 2) continue;
    const [first, last = first] = fields[0].split('..').map((digits) => parseInt(digits, 16));
    yield {first, end: last + 1, fields};
  }
}

function print(type, name, items) {
  console.log(`\nconstexpr ${type} ${name}[] = {`);
  let line = '   ';
  for (const item of items) {
    if (line.length + item.length > 108) console.log(line), (line = '   ');
    line += ` ${item},`;
  }
  console.log(`${line}\n};`);
}

const assigned = await property('Binary_Property', '- Assigned');

// Unassigned code points continue the range before them, unless `exact`.
function printRanges(name, values, exact = false) {
  const entries = [];
  for (let c = 0, last = -1; c < END; c++) {
    if ((exact || assigned[c]) && values[c] !== last) entries.push(hex((c << 8) | (last = values[c])));
  }
  print('uint32_t', name, entries);
}

async function graphemeClasses() {
  const [EXTEND, SYLLABLE, VIRAMA, CONSONANT] = [4, 8, 10, 11];
  const values = await property('Grapheme_Cluster_Break', '- CR LF Control Extend L V T - - - - Prepend');
  for (const c of await load('Grapheme_Cluster_Break/SpacingMark/code-points')) values[c] = EXTEND;
  values.fill(SYLLABLE, 0xac00, 0xd7a4);
  const consonants = [[0x97b, 0x980], [0x9ce, 0x9cf], [0x9f0, 0x9f2], [0xb71, 0xb72], [0xd9a, 0xdc7], [0x1000, 0x102b],
    [0x103f, 0x1040], [0x1780, 0x17b4]];
  values[0xdca] = values[0x1039] = values[0x17d2] = VIRAMA;
  for (let block = 0x900; block < 0xd80; block += 0x80) {
    consonants.push([block + 0x15, block + 0x3a], [block + 0x58, block + 0x60]);
    values[block + 0x4d] = VIRAMA;
  }
  for (const [first, end] of consonants) values.fill(CONSONANT, first, end);
  return values;
}

const emoji = new Uint8Array(END);
for (const {first, end, fields} of rows('emoji/emoji-data.txt')) {
  if (fields[1] === 'Emoji_Presentation') emoji.fill(1, first, end);
}

function widths() {
  const names = words('A F H N Na W');
  const values = new Uint8Array(END).fill(names.indexOf('N'));
  for (const {first, end, fields} of rows('EastAsianWidth.txt')) values.fill(names.indexOf(fields[1]), first, end);
  emoji.forEach((isEmoji, c) => isEmoji && (values[c] = names.indexOf('N'))); // they became wide later
  return values.fill(names.indexOf('A'), 0x2614, 0x2616);
}

async function joiningTypes() {
  const [UNLISTED, TRANSPARENT] = [9, 2];
  const listed = await property('Joining_Type', 'Non_Joining Join_Causing - Dual_Joining - Right_Joining', UNLISTED);
  const marks = await property('General_Category', '- Nonspacing_Mark Enclosing_Mark Format');
  listed[0x200c] = 0;
  return listed.map((type, c) => (type !== UNLISTED ? type : marks[c] ? TRANSPARENT : 0));
}

const printPairs = (name, pairs) =>
  print('CodePair', name, [...pairs].sort((a, b) => a[0] - b[0]).map(([a, b]) => `{${hex(a)}, ${hex(b)}}`));

function printCompositions() {
  const parts = new Map();
  for (const {first, fields} of rows('UnicodeData.txt')) {
    if (first < 0x10000 && assigned[first] && /^[0-9A-F]/.test(fields[5])) {
      parts.set(first, words(fields[5]).map((digits) => parseInt(digits, 16)));
    }
  }
  const decompose = (c) => parts.get(c)?.flatMap(decompose) ?? [c];
  const composites = new Map();
  // Of two characters with one decomposition, the one that is no mere alias of the other wins.
  for (const c of [...parts.keys()].sort((a, b) => parts.get(a).length - parts.get(b).length || b - a)) {
    const sequence = decompose(c);
    if (sequence.every((part) => part < 0x10000)) {
      composites.set(sequence.map((part) => part.toString(16).padStart(4, '0')).join('').padEnd(16, '0'), c);
    }
  }
  print('Composition', 'kCompositions', [...composites.keys()].sort().map((key) => `{0x${key}, ${hex(composites.get(key))}}`));
}

console.log('// Made by tools/fonts/make_unicode_tables.mjs from Unicode 5.1.0. Do not edit.');
printRanges('kScripts', await property('Script', `- Arabic Armenian Balinese Bengali Bopomofo Braille Buginese Buhid
  Canadian_Aboriginal Cherokee - Cypriot Cyrillic Devanagari Deseret Ethiopic Georgian Glagolitic Gothic Greek
  Gujarati Gurmukhi Hangul Han Hanunoo Hebrew Hiragana - Old_Italic Katakana Kharoshthi Khmer Kannada Lao Latin
  Limbu Linear_B Malayalam Mongolian Myanmar Nko Ogham Oriya Osmanya Phags_Pa Phoenician Runic Shavian Sinhala
  Syloti_Nagri Syriac Tagbanwa Tai_Le New_Tai_Lue Tamil Telugu Tifinagh Tagalog Thaana Thai Tibetan Ugaritic
  Old_Persian Cuneiform Yi Coptic Carian Cham Kayah_Li Lepcha Lycian Lydian Ol_Chiki Rejang Saurashtra Sundanese
  Vai`, 126));
printRanges('kGraphemeClasses', await graphemeClasses(), true);
printRanges('kLineBreakClasses', await property('Line_Break', `Open_Punctuation Close_Punctuation Quotation Glue
  Nonstarter Exclamation Break_Symbols Infix_Numeric Prefix_Numeric Postfix_Numeric Numeric Alphabetic Ideographic
  Inseparable Hyphen Break_After Break_Before Break_Both ZWSpace Combining_Mark Word_Joiner H2 H3 JL JV JT Ambiguous
  Mandatory_Break Contingent_Break Carriage_Return Line_Feed Next_Line Complex_Context Surrogate Space`, 35));
printRanges('kWordBreakClasses', await property('Word_Break',
  'ExtendNumLet Format Katakana ALetter MidLetter MidNum Numeric - CR LF Extend MidNumLet Newline', 7));
printRanges('kBidiClasses', await property('Bidi_Class', `Arabic_Letter Arabic_Number Paragraph_Separator
  Boundary_Neutral Common_Separator European_Number European_Separator European_Terminator Left_To_Right
  Left_To_Right_Embedding Left_To_Right_Override Nonspacing_Mark Other_Neutral Pop_Directional_Format Right_To_Left
  Right_To_Left_Embedding Right_To_Left_Override Segment_Separator White_Space`, 8));
printRanges('kEastAsianWidths', widths());
printRanges('kJoiningTypes', await joiningTypes());
printRanges('kWhiteSpace', await property('Binary_Property', '- White_Space'), true);
printRanges('kInvisibles', await property('Binary_Property', '- Default_Ignorable_Code_Point Variation_Selector'), true);
printRanges('kEmoji', emoji, true);
printPairs('kLowerCase', await load('Simple_Case_Mapping/Lowercase/code-points'));
printPairs('kUpperCase', await load('Simple_Case_Mapping/Uppercase/code-points'));
printPairs('kMirrors', [...(await load('Bidi_Mirroring_Glyph/index'))].map(([c, text]) => [c, text.codePointAt(0)]));
printCompositions();
