// Turns a stream that the page hands over into an ordinary download: see client/files/download/stream-saver.ts.
const saves = new Map();

addEventListener('install', () => skipWaiting());

addEventListener('message', ({ data: { url, name, stream, abort }, ports }) => {
  if (stream) {
    saves.set(url, { name, stream, aborter: new AbortController() });
    ports[0].postMessage('ready');
  } else if (abort) {
    saves.get(url)?.aborter.abort();
  }
});

addEventListener('fetch', (event) => {
  const { url } = event.request;
  const save = saves.get(url);
  // A browser asks again to resume a failed download, and must not take anything else for the file.
  if (!save || save.stream.locked) return event.respondWith(Response.error());

  const { readable, writable } = new TransformStream();
  const forget = () => saves.delete(url);
  save.stream.pipeTo(writable, { signal: save.aborter.signal }).then(forget, forget);
  const name = encodeURIComponent(save.name.toWellFormed()).replace(
    /['()*]/g,
    (sign) => `%${sign.charCodeAt(0).toString(16)}`,
  );
  const headers = {
    'Content-Type': 'application/octet-stream',
    'Content-Disposition': `attachment; filename*=UTF-8''${name}`,
    'X-Content-Type-Options': 'nosniff',
  };
  event.respondWith(new Response(readable, { headers }));
});
