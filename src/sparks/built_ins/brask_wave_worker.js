// Finds the music in the user's folders, and hands it to the page.
const fs = require('fs/promises');
const path = require('path');

const TYPES = {
  '.mp3': 'audio/mpeg', '.m4a': 'audio/mp4', '.aac': 'audio/aac', '.flac': 'audio/flac',
  '.ogg': 'audio/ogg', '.opus': 'audio/ogg', '.wav': 'audio/wav',
};
const MOST_TRACKS = 20000;
const MOST_BYTES = 128 * 1024 * 1024;

// "03 - Artist - Title.mp3"
function describe(file) {
  const parts = path.basename(file, path.extname(file)).replace(/^\d{1,3}[ ._-]+/, '').split(' - ');
  const title = parts.pop();
  return {id: file, title, artist: parts.join(' - ') || path.basename(path.dirname(file))};
}

async function collect(directory, tracks) {
  const entries = await fs.readdir(directory, {withFileTypes: true}).catch(() => []);
  entries.sort((a, b) => a.name.localeCompare(b.name, undefined, {numeric: true}));
  for (const entry of entries) {
    if (tracks.length >= MOST_TRACKS) return;
    const file = path.join(directory, entry.name);
    if (entry.isDirectory() && !entry.name.startsWith('.')) await collect(file, tracks);
    else if (entry.isFile() && TYPES[path.extname(file).toLowerCase()]) tracks.push(describe(file));
  }
}

module.exports = {
  async scan({folders = []}) {
    const tracks = [];
    for (const folder of folders) await collect(path.resolve(folder), tracks);
    return [...new Map(tracks.map((track) => [track.id, track])).values()];
  },
  async read({id}) {
    const type = TYPES[path.extname(id).toLowerCase()];
    if (!type) throw new Error('Not a piece of music: ' + id);
    if ((await fs.stat(id)).size > MOST_BYTES) throw new Error('Too large to play: ' + id);
    return {type, data: (await fs.readFile(id)).toString('base64')};
  },
};
