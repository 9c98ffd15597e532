import { cleanUpFormerSession, rememberLeftData } from './window-session';

const exists = async () => (await indexedDB.databases()).some(({ name }) => name === 'CacheDB');

function leaveData(): Promise<void> {
  return new Promise((resolve) => {
    const request = indexedDB.open('CacheDB');
    request.onsuccess = () => {
      request.result.close();
      resolve();
    };
  });
}

it('removes the data of an ended session, but not under another open window', async () => {
  await leaveData();
  rememberLeftData(false);
  await cleanUpFormerSession();
  expect(await exists()).toBe(false);

  // The first start counts as an open window from now on.
  await leaveData();
  rememberLeftData(false);
  await cleanUpFormerSession();
  expect(await exists()).toBe(true);
});
