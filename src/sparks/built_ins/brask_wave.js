const MODES = ['order', 'repeat', 'shuffle'];
const AMBIENCES = ['off', 'rain', 'waves'];
const text = speak({
  title: {'en-US': 'Brask Wave', 'zh-CN': 'Brask 音乐'},
  add: {'en-US': 'Add a folder', 'zh-CN': '添加文件夹'},
  search: {'en-US': 'Search', 'zh-CN': '搜索'},
  all: {'en-US': 'All music', 'zh-CN': '全部音乐'},
  nothing: {'en-US': 'Add a folder with music', 'zh-CN': '添加一个音乐文件夹'},
  order: {'en-US': 'In order', 'zh-CN': '顺序'},
  repeat: {'en-US': 'Repeat', 'zh-CN': '单曲循环'},
  shuffle: {'en-US': 'Shuffle', 'zh-CN': '随机'},
  off: {'en-US': 'No ambience', 'zh-CN': '无环境音'},
  rain: {'en-US': 'Rain', 'zh-CN': '雨声'},
  waves: {'en-US': 'Waves', 'zh-CN': '海浪'},
}, show);

const audio = new Audio();
const kept = {folders: [], playlists: {}, volume: 0.8, mode: 'order', ambience: 'off'};
let tracks = [];
let queue = [];
let current = null;
let chosen = ''; // the playlist that is shown

const save = () => store('player', kept);
const isPlaying = () => Boolean(current) && !audio.paused;
const found = (query) => {
  const words = String(query || '').toLowerCase().split(/\s+/).filter(Boolean);
  return tracks.filter(({title, artist}) =>
    words.every((word) => `${title} ${artist}`.toLowerCase().includes(word)));
};
const trackOf = (id) => tracks.find((track) => track.id === id);

function visible() {
  const list = kept.playlists[chosen];
  return found(byId('search').value).filter((track) => !list || list.includes(track.id));
}

const getState = () => ({
  track: current,
  playing: isPlaying(),
  position: audio.currentTime,
  duration: audio.duration || 0,
  volume: kept.volume,
  mode: kept.mode,
  ambience: kept.ambience,
  playlists: Object.keys(kept.playlists),
  tracks: tracks.length,
});

// ---- Playing

async function playTrack(track) {
  if (!track) throw new Error(text('nothing'));
  const {type, data} = await app.call('read', {id: track.id});
  const bytes = Uint8Array.from(atob(data), (letter) => letter.charCodeAt(0));
  URL.revokeObjectURL(audio.src);
  audio.src = URL.createObjectURL(new Blob([bytes], {type}));
  current = track;
  await audio.play();
  return getState();
}

async function play({id} = {}) {
  if (!id && current) {
    await audio.play();
    return getState();
  }
  queue = visible();
  return playTrack(id ? trackOf(id) : queue[0]);
}

function pause() {
  audio.pause();
  return getState();
}

const toggle = () => (isPlaying() ? pause() : play());

function step(by) {
  const all = queue.length ? queue : tracks;
  const at = all.findIndex((track) => current && track.id === current.id);
  const next = kept.mode === 'shuffle' ? Math.floor(Math.random() * all.length) : at + by;
  return playTrack(all[(next + all.length) % all.length]);
}

function seek({seconds}) {
  audio.currentTime = Math.max(0, Math.min(Number(seconds) || 0, audio.duration || 0));
  return getState();
}

function oneOf(names, name) {
  if (!names.includes(name)) throw new Error('One of these: ' + names.join(', '));
  return name;
}

async function change(next) {
  Object.assign(kept, next);
  audio.volume = kept.volume;
  audio.loop = kept.mode === 'repeat';
  show();
  await save();
  return getState();
}

async function playQuery({query}) {
  queue = found(query);
  return playTrack(queue[0]);
}

function createPlaylist({name, trackIds = []}) {
  if (!String(name || '').trim()) throw new Error('A playlist needs a name');
  return change({playlists: {...kept.playlists, [name]: trackIds.filter(trackOf)}});
}

// ---- Ambience: noise through a filter that the waves open and close

let sounds = null;

function setAmbience({kind}) {
  oneOf(AMBIENCES, kind);
  if (sounds) quietly(sounds.close());
  sounds = null;
  if (kind !== 'off') {
    sounds = new AudioContext();
    const noise = sounds.createBuffer(1, sounds.sampleRate * 4, sounds.sampleRate);
    noise.getChannelData(0).forEach((_, at, all) => { all[at] = Math.random() * 2 - 1; });
    const source = new AudioBufferSourceNode(sounds, {buffer: noise, loop: true});
    const filter = new BiquadFilterNode(sounds, {frequency: kind === 'rain' ? 1400 : 500});
    source.connect(filter).connect(new GainNode(sounds, {gain: 0.12})).connect(sounds.destination);
    if (kind === 'waves') {
      const tide = new OscillatorNode(sounds, {frequency: 0.12});
      tide.connect(new GainNode(sounds, {gain: 350})).connect(filter.frequency);
      tide.start();
    }
    source.start();
  }
  return change({ambience: kind});
}

// ---- What is seen

function show() {
  const isOn = isPlaying();
  byId('toggle').innerHTML = sparkUI.icon(isOn ? 'pause' : 'play');
  byId('mode').textContent = text(kept.mode);
  byId('ambience').textContent = text(kept.ambience);
  byId('name').textContent = current ? current.title : text(tracks.length ? 'title' : 'nothing');
  byId('artist').textContent = current ? current.artist : '';
  const lists = ['', ...Object.keys(kept.playlists)].map((name) => new Option(name || text('all'), name));
  byId('lists').replaceChildren(...lists);
  byId('lists').value = chosen;
  byId('tracks').replaceChildren(...visible().slice(0, 500).map((track) => {
    const row = document.createElement('li');
    row.className = 'sk-list-item';
    row.dataset.id = track.id;
    row.setAttribute('aria-selected', String(track === current));
    row.textContent = `${track.title} · ${track.artist}`;
    return row;
  }));
}

async function addFolder() {
  const picked = await app.dialog.open({directory: true, multiple: false});
  const folder = Array.isArray(picked) ? picked[0] : picked;
  if (!folder) return;
  kept.folders = [...new Set([...kept.folders, folder])];
  await save();
  await scan();
}

async function scan() {
  tracks = kept.folders.length ? await app.call('scan', {folders: kept.folders}) : [];
  show();
}

function tellOthers() {
  show();
  quietly(sparkSurface.setKeepAlive(isPlaying()));
  if (!current) return;
  const label = {title: current.title, subtitle: current.artist, playing: isPlaying()};
  quietly(sparkSurface.updateIsland(label));
  quietly(sparkSurface.updateSidebarWidget(label));
}

const attempt = (work) => async () => {
  try {
    await work();
  } catch (error) {
    sparkUI.toast(error.message, 'error');
  }
};
const after = (names, name) => names[(names.indexOf(name) + 1) % names.length];
const switchAmbience = () => setAmbience({kind: after(AMBIENCES, kept.ambience)});

byId('prev').innerHTML = sparkUI.icon('previous');
byId('next').innerHTML = sparkUI.icon('next');
for (const [id, work] of Object.entries({
  add: addFolder,
  toggle,
  prev: () => step(-1),
  next: () => step(1),
  mode: () => change({mode: after(MODES, kept.mode)}),
  ambience: switchAmbience,
})) {
  byId(id).addEventListener('click', attempt(work));
}
byId('tracks').addEventListener('click', ({target}) => attempt(() => play({id: target.dataset.id}))());
byId('search').addEventListener('input', show);
byId('lists').addEventListener('change', ({target}) => {
  chosen = target.value;
  show();
});
byId('position').addEventListener('input', ({target}) =>
  seek({seconds: target.value * (audio.duration || 0)}));
audio.addEventListener('timeupdate', () => {
  byId('position').value = audio.currentTime / (audio.duration || 1);
});
audio.addEventListener('play', tellOthers);
audio.addEventListener('pause', tellOthers);
audio.addEventListener('ended', attempt(() => step(1)));

offer({
  'wave.getState': getState,
  'wave.play': play,
  'wave.pause': pause,
  'wave.toggle': toggle,
  'wave.next': () => step(1),
  'wave.prev': () => step(-1),
  'wave.seek': seek,
  'wave.setVolume': ({volume}) => change({volume: Math.max(0, Math.min(1, Number(volume) || 0))}),
  'wave.setPlayMode': ({mode}) => change({mode: oneOf(MODES, mode)}),
  'wave.search': ({query}) => ({tracks: found(query).slice(0, 50)}),
  'wave.playQuery': playQuery,
  'wave.createPlaylist': createPlaylist,
  'wave.setAmbience': (wish) => (wish && wish.kind ? setAmbience(wish) : switchAmbience()),
}, getState);

// A page may not make a sound before somebody has touched it.
Object.assign(kept, await stored('player', {}), {ambience: 'off'});
audio.volume = kept.volume;
audio.loop = kept.mode === 'repeat';
await attempt(scan)();
