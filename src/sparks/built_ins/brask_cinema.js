speak({
  title: {'en-US': 'Brask Cinema', 'zh-CN': 'Brask 影院'},
  address: {'en-US': 'Address of a video page', 'zh-CN': '视频页面的地址'},
  open: {'en-US': 'Watch', 'zh-CN': '观看'},
  file: {'en-US': 'Open a file', 'zh-CN': '打开文件'},
  float: {'en-US': 'On top', 'zh-CN': '浮在上方'},
});
const CORNERS = ['tl', 'tr', 'bl', 'br'];
let seen = await stored('seen', []);

function addressOf(words) {
  const typed = String(words || '').trim();
  const url = new URL(/^[a-z][a-z0-9+.-]*:/i.test(typed) ? typed : 'https://' + typed);
  if (url.protocol !== 'https:' && url.protocol !== 'http:') throw new Error('Not a web address');
  return url;
}

function list() {
  byId('seen').replaceChildren(...seen.map((address) => {
    const row = document.createElement('li');
    const button = document.createElement('button');
    button.className = 'sk-btn sk-btn-ghost';
    button.textContent = address;
    button.addEventListener('click', () => attempt(() => watch({url: address})));
    row.append(button);
    return row;
  }));
}

async function remember(url) {
  seen = [url.href, ...seen.filter((it) => it !== url.href)].slice(0, 12);
  list();
  await store('seen', seen);
}

async function watch({url: words}) {
  const url = addressOf(words);
  await sparkSurface.openWebview(url.href, url.hostname);
  await remember(url);
  return {url: url.href};
}

async function float({url: words = seen[0]} = {}) {
  const url = addressOf(words);
  await sparkSurface.openPip({url: url.href, title: url.hostname});
  await remember(url);
  return {url: url.href};
}

async function snap({corner = 'br'} = {}) {
  if (!CORNERS.includes(corner)) throw new Error('The corner is one of ' + CORNERS.join(', '));
  await sparkSurface.snapPip(corner);
  return {corner};
}

async function attempt(work) {
  try {
    await work();
  } catch (error) {
    sparkUI.toast(error.message, 'error');
  }
}

byId('go').addEventListener('submit', (event) => {
  event.preventDefault();
  attempt(() => watch({url: byId('address').value}));
});
byId('float').addEventListener('click', () =>
  attempt(() => float({url: byId('address').value || seen[0]})));
const video = byId('video');
byId('speed').append(...[0.5, 1, 1.25, 1.5, 2].map((speed) => new Option(`${speed} ×`, speed)));
byId('speed').value = 1;
byId('speed').addEventListener('change', ({target}) => { video.playbackRate = Number(target.value); });
byId('file').addEventListener('change', ({target: {files: [file]}}) => {
  if (!file) return;
  URL.revokeObjectURL(video.src);
  video.src = URL.createObjectURL(file);
  video.defaultPlaybackRate = Number(byId('speed').value);
  video.hidden = false;
  quietly(video.play());
});
offer({'cinema.openUrl': watch, 'cinema.openPip': float, 'cinema.snapPip': snap}, () => ({seen}));
list();
