const text = speak({
  work: {'en-US': 'Focus', 'zh-CN': '专注'},
  rest: {'en-US': 'Break', 'zh-CN': '休息'},
  start: {'en-US': 'Start', 'zh-CN': '开始'},
  pause: {'en-US': 'Pause', 'zh-CN': '暂停'},
  reset: {'en-US': 'Reset', 'zh-CN': '重置'},
  rounds: {'en-US': 'Rounds done', 'zh-CN': '已完成轮数'},
}, show);
const LENGTH = {work: 25 * 60_000, rest: 5 * 60_000};
const FRESH = {phase: 'work', left: LENGTH.work, end: null, rounds: 0}; // `end` while it runs
let state = FRESH;

const left = () => Math.max(0, state.end ? state.end - Date.now() : state.left);
const clock = () => {
  const seconds = Math.ceil(left() / 1000);
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`;
};
const seen = () => ({phase: state.phase, running: Boolean(state.end), left: clock(), rounds: state.rounds});

function show() {
  byId('phase').textContent = text(state.phase);
  byId('left').textContent = clock();
  byId('toggle').textContent = text(state.end ? 'pause' : 'start');
  byId('rounds').textContent = `${text('rounds')}: ${state.rounds}`;
}

async function become(next) {
  state = {...state, ...next};
  show();
  const label = {title: text(state.phase), text: clock(), endsAt: state.end};
  quietly(sparkSurface.setKeepAlive(Boolean(state.end), 'timer'));
  quietly(state.end ? sparkSurface.updateIsland(label) : sparkSurface.clearIsland());
  quietly(sparkSurface.updateSidebarWidget(label));
  await store('state', state);
  return seen();
}

const start = () => (state.end ? seen() : become({end: Date.now() + state.left}));
const pause = () => (state.end ? become({left: left(), end: null}) : seen());
const reset = () => become(FRESH);

function tick() {
  if (state.end && !left()) {
    const phase = state.phase === 'work' ? 'rest' : 'work';
    const rounds = state.rounds + (phase === 'rest' ? 1 : 0);
    become({phase, rounds, left: LENGTH[phase], end: Date.now() + LENGTH[phase]});
    quietly(app.notifications.system('Brask Focus', text(phase)));
  }
  show();
}

byId('toggle').addEventListener('click', () => (state.end ? pause() : start()));
byId('reset').addEventListener('click', reset);
offer({'focus.start': start, 'focus.pause': pause, 'focus.reset': reset}, seen);
// Another surface may have started it.
async function load() {
  state = {...FRESH, ...await stored('state', {})};
  tick();
}
app.onActivate(load);
await load();
byId('toggle').disabled = false;
setInterval(tick, 1000);
