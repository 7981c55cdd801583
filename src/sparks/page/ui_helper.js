// window.sparkUI, sparkSurface, sparkBus and sparkAgentTools: small things that most pages want.
(() => {
if (window.sparkUI) return;
const parentWindow = window.parent;
const root = document.documentElement;
const query = new URLSearchParams(location.search);
const post = (message) => parentWindow.postMessage(message, '*');
const textOf = (error) => (error && error.message ? error.message : String(error));

// ---- Errors of the page

const errors = [];
const remember = (type, message) => {
  errors.push({type, message, time: Date.now()});
  if (errors.length > 20) errors.shift();
};
window.addEventListener('error', (event) => remember('error', event.message || 'Unknown error'));
window.addEventListener(
  'unhandledrejection', (event) => remember('unhandledrejection', textOf(event.reason)));

// ---- Where the Spark is shown

const SURFACES = ['inline', 'tab', 'window', 'widget', 'stage', 'tile', 'pip', 'island',
  'sidebar_widget', 'command', 'background'];
const valid = (name) => (SURFACES.includes(name) ? name : null);
let surface =
  valid(root.getAttribute('data-spark-surface')) || valid(query.get('surface')) || 'stage';
root.setAttribute('data-spark-surface', surface);
const surfaceListeners = new Set();
const actionListeners = new Set();

// ---- Drawings: paths in a square of 24

const ICONS = {
  sparkles: 'M12 3l2 6 6 2-6 2-2 6-2-6-6-2 6-2zM19 3v4M17 5h4',
  plus: 'M12 5v14M5 12h14',
  check: 'M5 13l4 4L19 7',
  close: 'M6 6l12 12M18 6L6 18',
  search: 'M11 4a7 7 0 100 14 7 7 0 000-14zM20 20l-4-4',
  settings: 'M12 9a3 3 0 100 6 3 3 0 000-6zM12 2v4M12 18v4M2 12h4M18 12h4M5 5l3 3M16 16l3 3M19 5l-3 3M8 16l-3 3',
  refresh: 'M20 11a8 8 0 10-2 6M20 5v6h-6',
  play: 'M7 4l13 8-13 8z',
  pause: 'M8 5v14M16 5v14',
  stop: 'M6 6h12v12H6z',
  next: 'M5 5l10 7-10 7zM19 5v14',
  previous: 'M19 5L9 12l10 7zM5 5v14',
  save: 'M5 4h11l3 3v13H5zM8 4v5h7V4M8 20v-6h8v6',
  download: 'M12 4v11M7 11l5 5 5-5M5 20h14',
  share: 'M12 15V4M8 8l4-4 4 4M6 12v8h12v-8',
  trash: 'M5 7h14M9 7V4h6v3M7 7l1 13h8l1-13',
  edit: 'M4 20l1-5L16 4l4 4L9 19z',
  folder: 'M3 6h6l2 2h10v11H3z',
  file: 'M6 3h8l4 4v14H6zM14 3v4h4',
  music: 'M9 18V6l10-2v12M9 18a3 2 0 11-6 0 3 2 0 016 0M19 16a3 2 0 11-6 0 3 2 0 016 0',
  film: 'M4 5h16v14H4zM8 5v14M16 5v14M4 12h16',
  clock: 'M12 3a9 9 0 100 18 9 9 0 000-18zM12 7v5l3 2',
  help: 'M12 3a9 9 0 100 18 9 9 0 000-18zM9.5 9a2.5 2.5 0 115 0c0 2-2.5 2-2.5 4M12 17v.5',
};
const svg = (path, size) =>
  `<svg class="sk-icon" width="${size}" height="${size}" viewBox="0 0 24 24" fill="none" ` +
  `stroke="currentColor" stroke-width="1.8" stroke-linecap="round" stroke-linejoin="round" ` +
  `aria-hidden="true"><path d="${path}"/></svg>`;
const icon = (name, size = 15) =>
  svg(Object.prototype.hasOwnProperty.call(ICONS, name) ? ICONS[name] : ICONS.sparkles,
      Number(size) || 15);

function toast(message, tone = 'info', durationMs = 2400) {
  let stack = document.getElementById('brask-spark-toast-stack');
  if (!stack) {
    stack = document.createElement('div');
    stack.id = 'brask-spark-toast-stack';
    stack.className = 'sk-toasts';
    stack.setAttribute('aria-live', 'polite');
    document.body.append(stack);
  }
  const note = document.createElement('div');
  note.className = 'sk-toast';
  note.dataset.tone = tone;
  note.textContent = message;
  stack.append(note);
  setTimeout(() => note.remove(), durationMs);
}

window.sparkUI = {
  get surface() { return surface; },
  icon,
  icons: Object.keys(ICONS),
  emptyArt: (kind) => `<div class="sk-empty-art">${icon(kind, 48)}</div>`,
  toast,
  getErrors: () => errors.slice(),
  clearErrors: () => { errors.length = 0; },
};

// ---- Requests

const TIMEOUT_MS = 15000;
const pending = new Map();
let sequence = 0;

function request(method, params = {}) {
  if (!parentWindow || parentWindow === window) {
    return Promise.reject(new Error('Spark host bridge unavailable'));
  }
  const id = 'spark_surface_' + ++sequence + '_' + Date.now();
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => {
      pending.delete(id);
      reject(new Error('Spark host RPC timed out: ' + method));
    }, TIMEOUT_MS);
    pending.set(id, {resolve, reject, timer});
    post({jsonrpc: '2.0', id, method, params});
  });
}
const named = (area, names) =>
  Object.fromEntries(names.map((name) => [name, (params) => request(area + name, params)]));
const withText = (method) => (text, options) => request(method, {text, ...options});

window.sparkSurface = {
  ...named('surface.', ['mountTile', 'openStage', 'openPip', 'closePip', 'updateIsland',
    'clearIsland', 'updateSidebarWidget', 'clearSidebarWidget']),
  snapPip: (corner) => request('surface.snapPip', {corner}),
  openWebview: (url, title) => request('media.openWebview', {url, title}),
  setKeepAlive: (enabled, reason = 'audio') =>
    request('surface.setKeepAlive', {enabled: Boolean(enabled), reason}),
  sendToActiveChat: withText('host.sendToActiveChat'),
  saveMemory: withText('host.saveMemory'),
  onAction: (listener) => actionListeners.add(listener),
  onSurfaceChange: (listener) => surfaceListeners.add(listener),
};

const busListeners = new Set();
const job = (name) => (jobId) => request('bus.schedule.' + name, {jobId});
window.sparkBus = {
  call: request,
  items: named('bus.items.', ['list', 'read', 'get', 'create', 'update', 'comment', 'close']),
  workspace: named('bus.workspace.', ['read', 'active', 'list', 'subscribe', 'unsubscribe']),
  schedule: {
    ...named('bus.schedule.', ['register', 'list']),
    pause: job('pause'),
    resume: job('resume'),
    trigger: job('trigger'),
    cancel: (which) =>
      request('bus.schedule.cancel', typeof which === 'string' ? {jobId: which} : which),
  },
  onEvent: (listener) => busListeners.add(listener),
};

// ---- Tools that agents may call

const SCHEMA = 'agent.v1';
const tools = new Map();
let observe = null;
let appId = null;

const knownAppId = () => {
  const hostName = /^(?:spark\.)?(.+)\.localhost$/.exec(location.hostname);
  return appId || root.getAttribute('data-spark-id') || (hostName && hostName[1]) ||
    query.get('appId');
};

function register(registered = {}) {
  appId = registered.appId || null;
  observe = typeof registered.observe === 'function' ? registered.observe : null;
  tools.clear();
  for (const [name, tool] of Object.entries(registered.tools || {})) {
    if (typeof tool === 'function') tools.set(name, tool);
  }
  const capabilities = [observe && 'observe', tools.size && 'act'].filter(Boolean);
  const id = knownAppId();
  if (!capabilities.length || !id) return;
  post({
    type: 'marivex:miniapp-agent-ready',
    schemaVersion: SCHEMA,
    appId: id,
    capabilities,
    actions: [...tools.keys()],
  });
}
// Requests that nothing here handles are answered by window.app alone, and the other way round: an
// agent takes the first answer.
const handles = (method) => (method === 'observe' ? Boolean(observe) : method === 'act' && tools.size > 0);
window.sparkAgentTools = {register, list: () => [...tools.keys()], handles};

const agentMethods = {
  observe: async () => ({state: await observe()}),
  async act(action) {
    const isText = typeof action === 'string';
    const name = isText ? action : action && (action.type || action.name || action.action);
    if (!tools.has(name)) throw new Error('Unsupported Spark tool action: ' + (name || '(empty)'));
    const params = isText ? {} : action.params || action.payload || action;
    const value = await tools.get(name)(params);
    return value === undefined ? {ok: true} : value;
  },
};

async function answerAgent({requestId, method, action}) {
  const answer = {type: 'marivex:miniapp-agent-response', schemaVersion: SCHEMA, requestId};
  try {
    post({...answer, ok: true, value: await agentMethods[method](action)});
  } catch (error) {
    post({...answer, ok: false, error: textOf(error)});
  }
}

// ---- What the application says

const events = {
  'spark:surface-change'(payload) {
    const next = valid(typeof payload === 'string' ? payload : payload && payload.surface);
    if (!next) return;
    surface = next;
    root.setAttribute('data-spark-surface', surface);
    for (const listener of surfaceListeners) listener(surface);
  },
  async 'spark:surface-action'(payload) {
    try {
      const tool = payload && tools.get(payload.action);
      if (tool) await tool(payload.payload);
    } catch (error) {
      remember('error', textOf(error));
    }
    for (const listener of actionListeners) listener(payload);
  },
  'bus:event'(payload) {
    for (const listener of busListeners) listener(payload);
  },
};

window.addEventListener('message', (event) => {
  const message = event.data;
  if (event.source !== parentWindow || !message || typeof message !== 'object') return;
  if (pending.has(message.id) && ('result' in message || 'error' in message)) {
    const {resolve, reject, timer} = pending.get(message.id);
    pending.delete(message.id);
    clearTimeout(timer);
    if (message.error) reject(new Error(message.error.message || 'RPC error'));
    else resolve(message.result);
  } else if (message.type === 'marivex:event') {
    if (Object.prototype.hasOwnProperty.call(events, message.event)) {
      events[message.event](message.payload);
    }
  } else if (message.type === 'marivex:miniapp-agent-request' && message.requestId &&
             handles(message.method)) {
    answerAgent(message);
  }
});
})();
