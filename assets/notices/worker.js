// Answers clicks on the notices of browsers that refuse those of a page: see client/messaging/notifications/push.service.ts.
addEventListener('install', () => skipWaiting());

addEventListener('notificationclick', (event) => {
  event.notification.close();
  event.waitUntil(show(event.notification.data));
});

/** The page that raised the notice may be gone: phones put pages away that are out of sight. */
async function show({ key, address }) {
  const home = new URL('../..', location.href).href;
  const windows = await clients.matchAll({ type: 'window', includeUncontrolled: true });
  const open = windows.find(({ url, frameType }) => frameType === 'top-level' && url.startsWith(home));
  if (!open) return clients.openWindow(address);
  open.postMessage({ key, address });
  return open.focus();
}
