/** Writes the sounds of calls to assets/audio. They are committed; run `npm run sounds` after changing them. */
import { writeFileSync } from 'node:fs';

const RATE = 16_000;
/**
 * Share of full scale for a level of 1. Overlapping tones add up, and a sum above about 2.2 (1 /
 * 0.45) would leave the 16-bit range, where writeInt16LE throws.
 */
const PEAK = 0.45;

/** A tone's level, from 0 to 1, at a time since its start. Soft edges keep it from clicking. */
type Envelope = (time: number, length: number) => number;
type Tone = [start: number, length: number, hertz: number];

/**
 * Rises over the first 20 ms and falls over the last 20: 0.01 s after the start the level is 0.5,
 * in between it is 1.
 */
const steady: Envelope = (time, length) => Math.min(1, time / 0.02, (length - time) / 0.02);
/**
 * Fades like a bell: about 0.14 halfway through and 0.02 near the end.
 */
const struck: Envelope = (time, length) => steady(time, length) * Math.exp((-4 * time) / length);

// prettier-ignore
const sounds: Record<string, [seconds: number, envelope: Envelope, tones: Tone[]]> = {
  call_ringing: [3, struck, [[0, 0.5, 659], [0.18, 0.5, 880], [0.36, 0.7, 1109], [0.9, 0.5, 880], [1.08, 0.9, 1319]]],
  call_dial: [4, steady, [[0, 1, 425]]],
  call_end: [0.8, struck, [[0, 0.4, 659], [0.2, 0.6, 440]]],
  call_busy: [0.96, steady, [[0, 0.48, 425]]],
};

/**
 * What no tone covers stays silent, which makes the pauses: `call_dial` sounds for 1 of its 4
 * seconds. At 0.96 seconds there are 15,360 samples, or 30,720 bytes.
 */
function render(seconds: number, envelope: Envelope, tones: Tone[]): Buffer {
  const count = Math.round(seconds * RATE);
  const samples = Buffer.alloc(count * 2);
  for (let index = 0; index < count; index++) {
    let level = 0;
    for (const [start, length, hertz] of tones) {
      const time = index / RATE - start;
      if (time >= 0 && time < length) level += envelope(time, length) * Math.sin(2 * Math.PI * hertz * time);
    }
    samples.writeInt16LE(Math.round(level * PEAK * 0x7fff), index * 2);
  }
  return samples;
}

/** 16-bit PCM, one channel. */
function wave(samples: Buffer): Buffer {
  const head = Buffer.alloc(44);
  head.write('RIFF', 0);
  // The size counts what follows this field: the file less 8 bytes, so the 44 of the header add
  // 36.
  head.writeUInt32LE(36 + samples.length, 4);
  head.write('WAVEfmt ', 8);
  // The format block is 16 bytes long: PCM, one channel, the rate, 32,000 bytes per second, 2
  // bytes per sample, 16 bits.
  head.writeUInt32LE(16, 16);
  head.writeUInt16LE(1, 20);
  head.writeUInt16LE(1, 22);
  head.writeUInt32LE(RATE, 24);
  head.writeUInt32LE(RATE * 2, 28);
  head.writeUInt16LE(2, 32);
  head.writeUInt16LE(16, 34);
  head.write('data', 36);
  head.writeUInt32LE(samples.length, 40);
  return Buffer.concat([head, samples]);
}

// The path is relative to the working directory, so this has to run from the project's root.
for (const [name, sound] of Object.entries(sounds))
  writeFileSync(`assets/audio/${name}.wav`, wave(render(...sound)));
