const MOST_MATCHES = 1000;
const text = speak({
  title: {'en-US': 'Regex Playground', 'zh-CN': '正则练习场'},
  pattern: {'en-US': 'Expression', 'zh-CN': '表达式'},
  flags: {'en-US': 'Flags', 'zh-CN': '标志'},
  sample: {'en-US': 'Text to search', 'zh-CN': '要搜索的文本'},
  replacement: {'en-US': 'Replace with, such as $1', 'zh-CN': '替换为，例如 $1'},
  matches: {'en-US': 'Matches', 'zh-CN': '匹配'},
}, show);
const COMMON = {
  email: /[\w.+-]+@[\w-]+(\.[\w-]+)+/g,
  url: /https?:\/\/[^\s<>"]+/g,
  date: /(?<year>\d{4})-(?<month>\d\d)-(?<day>\d\d)/g,
  number: /-?\d+(\.\d+)?/g,
  words: /\p{L}+/gu,
};
const FIELDS = ['pattern', 'flags', 'sample', 'replacement'];

function matchesOf(expression, sample) {
  const found = [];
  const all = new RegExp(expression.source, expression.flags.replace('g', '') + 'g');
  for (const match of sample.matchAll(all)) {
    found.push(match);
    if (!expression.global || found.length === MOST_MATCHES) break;
  }
  return found;
}

function draw(matches, sample) {
  const parts = [];
  let end = 0;
  for (const match of matches) {
    const mark = document.createElement('mark');
    mark.textContent = match[0];
    parts.push(sample.slice(end, match.index), mark);
    end = match.index + match[0].length;
  }
  byId('marked').replaceChildren(...parts, sample.slice(end));
  byId('matches').replaceChildren(...matches.map((match) => {
    const row = document.createElement('li');
    row.className = 'sk-list-item';
    const names = Object.entries(match.groups || {}).map(([name, value]) => `${name}: ${value}`);
    row.textContent = [`@${match.index}`, ...match.map((group) => group ?? '–'), ...names].join('  ');
    return row;
  }));
  byId('count').textContent = `${text('matches')}: ${matches.length}`;
}

function show() {
  const {pattern, flags, sample, replacement} =
    Object.fromEntries(FIELDS.map((name) => [name, byId(name).value]));
  const complaint = byId('complaint');
  complaint.hidden = true;
  try {
    const expression = new RegExp(pattern, flags);
    draw(pattern ? matchesOf(expression, sample) : [], sample);
    byId('replaced').textContent = pattern ? sample.replace(expression, replacement) : sample;
  } catch (error) {
    complaint.hidden = false;
    complaint.textContent = error.message;
  }
}

byId('common').append(new Option('…', ''), ...Object.keys(COMMON).map((name) => new Option(name)));
byId('common').addEventListener('change', ({target}) => {
  if (!target.value) return;
  byId('pattern').value = COMMON[target.value].source;
  byId('flags').value = COMMON[target.value].flags;
  show();
});

const last = await stored('last', {
  pattern: '(?<user>[\\w.]+)@(\\w+)', flags: 'g', sample: 'ada@example, bob@test', replacement: '$2'});
for (const name of FIELDS) {
  byId(name).value = last[name] ?? '';
  byId(name).addEventListener('input', show);
  byId(name).addEventListener('change', () =>
    store('last', Object.fromEntries(FIELDS.map((field) => [field, byId(field).value]))));
}
show();
