/** The page of the benchmark: decrypts stored history through the service, and the same with the library alone. */
import '@angular/compiler';
import { sleep } from '@base/sleep';
import { InboundSessionsService } from '../megolm/inbound-sessions.service';
import type { WireEvent } from '../model/mx-event';
import { using } from '../platform/olm-library';
import { DeviceServer } from './device-server';
import { TestDevices } from './test-devices';

const SESSIONS = 20;
const MESSAGES_PER_SESSION = 50;

async function measure() {
  const server = new DeviceServer([1]);
  server.properties.rotateAfterMessages = MESSAGES_PER_SESSION;
  const devices = new TestDevices(server);
  const [device] = await devices.add(1);
  const messages: WireEvent[] = [];
  for (let count = 0; count < SESSIONS * MESSAGES_PER_SESSION; count++) {
    messages.push(
      await device.write(`Message ${count}: the crew has reached the substation on the east line.`),
    );
    if (count % 10 === 0) await sleep();
  }

  const sessions = device.window.get(InboundSessionsService);
  let floor = 0;
  for (const record of await sessions.megolmGetInboundGroupSessionInfos()) {
    const own = messages.filter(({ content }) => content.session_id === record.sessionId);
    using(sessions.unpickle(record)!, (session) => {
      const start = performance.now();
      for (const { content } of own) session.decrypt(content.ciphertext);
      floor += performance.now() - start;
    });
    await sleep();
  }

  await device.restart().started;
  const start = performance.now();
  const texts = await Promise.all(messages.map((message) => device.read(message)));
  const duration = performance.now() - start;
  if (texts.includes(null)) throw new Error('A message could not be decrypted.');
  await devices.close();
  return { start, duration, floor };
}

Object.assign(globalThis, { measure });
