const text = speak({
  hint: {'en-US': 'Write something down…', 'zh-CN': '随手记点什么…'},
  saved: {'en-US': 'Saved', 'zh-CN': '已保存'},
  send: {'en-US': 'Send to the assistant', 'zh-CN': '发送给助手'},
  unsaved: {'en-US': 'Not saved', 'zh-CN': '未保存'},
});
const notes = byId('notes');
let waiting = 0;
let saves = 0;

async function save() {
  clearTimeout(waiting);
  waiting = 0;
  ++saves;
  try {
    await app.storage.set('notes', notes.value);
    byId('state').textContent = text('saved');
  } catch (error) {
    byId('state').textContent = `${text('unsaved')}: ${error.message}`;
    throw error;
  }
}

// The same notes may be open elsewhere, such as on a tile.
async function load(ask = app.storage.get) {
  const before = saves;
  const latest = await ask('notes');
  if (!waiting && saves === before) notes.value = latest ?? '';
}

async function change(value) {
  notes.value = value;
  await save();
  return {text: value};
}

notes.addEventListener('input', () => {
  byId('state').textContent = '';
  clearTimeout(waiting);
  waiting = setTimeout(() => quietly(save()), 400);
});
notes.addEventListener('blur', () => { if (waiting) quietly(save()); });
byId('send').addEventListener('click', () => {
  sparkSurface.sendToActiveChat(notes.value).catch((error) => sparkUI.toast(error.message, 'error'));
});
app.onActivate(() => quietly(load()));
const show = async () => {
  await load();
  return {text: notes.value};
};
offer({
  'notes.read': show,
  'notes.append': async ({text: more}) => {
    await load();
    return change(notes.value ? `${notes.value}\n${more}` : String(more));
  },
  'notes.replace': ({text: value}) => change(String(value)),
  'notes.openTile': () => sparkSurface.mountTile({title: 'Brask Notes'}),
}, show);
await load(stored);
notes.disabled = false;
