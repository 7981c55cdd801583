const text = speak({
  title: {'en-US': 'PPT Live', 'zh-CN': '实时幻灯片'},
  save: {'en-US': 'Save as a page', 'zh-CN': '存为网页'},
  present: {'en-US': 'Present', 'zh-CN': '放映'},
  wish: {'en-US': 'What are the slides to be about?', 'zh-CN': '幻灯片讲什么？'},
  draft: {'en-US': 'Draft', 'zh-CN': '起草'},
  drafting: {'en-US': 'Drafting…', 'zh-CN': '正在起草…'},
  outline: {'en-US': '# A title\n- a point\n---\n# The next slide', 'zh-CN': '# 标题\n- 要点\n---\n# 下一页'},
  failed: {'en-US': 'The agent has given no slides.', 'zh-CN': '智能体没有给出幻灯片。'},
});
const FORM = 'Write slides for a talk. Answer with the slides alone: each begins with "# " and its ' +
  'title, then come a few short lines that begin with "- ", and a line "---" parts it from the next. ' +
  'The slides are about this: ';
const NO_SLIDES = '# ' + text('title');
const outline = byId('outline');
let place = 0;

const slides = () => (outline.value.trim() || NO_SLIDES).split(/^---+\s*$/m);

function draw(source) {
  const page = document.createElement('div');
  let list = null;
  for (const line of source.split('\n').map((it) => it.trim()).filter(Boolean)) {
    const [, mark, words] = /^(#+ |[-*] )?(.*)$/.exec(line);
    const isPoint = mark && !mark.startsWith('#');
    const element = document.createElement(isPoint ? 'li' : mark ? 'h2' : 'p');
    element.textContent = words;
    if (isPoint && !list) page.append(list = document.createElement('ul'));
    if (!isPoint) list = null;
    (list || page).append(element);
  }
  return page;
}

function show() {
  const all = slides();
  place = Math.max(0, Math.min(place, all.length - 1));
  byId('slide').replaceChildren(draw(all[place]));
  byId('place').textContent = `${place + 1} / ${all.length}`;
}
const turn = (by) => { place += by; show(); };

async function write(wish) {
  const {sessionId, turnId} = await app.agent.run(FORM + wish);
  for (;;) {
    const {text: answer, status} = await app.agent.turnText(sessionId, turnId);
    if (answer) outline.value = answer;
    show();
    if (['completed', 'failed', 'cancelled'].includes(status)) {
      if (status !== 'completed' || !answer) throw new Error(text('failed'));
      return store('outline', answer);
    }
    await new Promise((resolve) => setTimeout(resolve, 700));
  }
}

byId('ask').addEventListener('submit', async (event) => {
  event.preventDefault();
  const wish = byId('wish').value.trim();
  if (!wish) return;
  const button = byId('draft');
  const before = outline.value;
  button.disabled = true;
  button.textContent = text('drafting');
  try {
    await write(wish);
  } catch (error) {
    outline.value = before;
    show();
    sparkUI.toast(error.message, 'error');
  }
  button.disabled = false;
  button.textContent = text('draft');
});

byId('save').addEventListener('click', async () => {
  const style = document.querySelectorAll('style');
  const pages = slides().map((slide) => `<div class="slide">${draw(slide).outerHTML}</div>`);
  // What lies below "data" is the user's: snapshots and bundles leave it alone.
  const folder = `${app.appDataDir}/data/exports`;
  const file = `${folder}/slides-${Date.now()}.html`;
  try {
    await app.fs.mkdir(folder, {recursive: true});
    await app.fs.writeFile(file, '<!DOCTYPE html><meta charset="utf-8"><style>' +
      `${style[style.length - 1].textContent}</style>${pages.join('\n')}`);
    await app.system.revealInFolder(file);
  } catch (error) {
    sparkUI.toast(error.message, 'error');
  }
});

byId('back').innerHTML = sparkUI.icon('previous');
byId('forward').innerHTML = sparkUI.icon('next');
byId('back').addEventListener('click', () => turn(-1));
byId('forward').addEventListener('click', () => turn(1));
byId('slide').addEventListener('click', () => turn(1));
byId('slide').addEventListener('keydown', ({key}) => {
  if (['ArrowRight', 'PageDown', ' '].includes(key)) turn(1);
  if (['ArrowLeft', 'PageUp'].includes(key)) turn(-1);
});
byId('present').addEventListener('click', () => {
  byId('slide').focus();
  quietly(byId('slide').requestFullscreen());
});
outline.addEventListener('input', show);
outline.addEventListener('change', () => store('outline', outline.value));
outline.value = await stored('outline', '');
outline.disabled = byId('draft').disabled = false;
show();
