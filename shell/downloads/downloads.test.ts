import assert from 'node:assert/strict';
import { mkdirSync } from 'node:fs';
import { basename, join } from 'node:path';
import { it } from 'node:test';
import { FakeDesktop } from '../testing/fake-desktop';
import { getUnusedFilename, sanitizeFilename } from './file-names';
import { mayOpen } from './openable-files';

it('makes any name that of a plain file', () => {
  for (const [name, expected] of [
    ['a<b>:c?.txt', 'abc.txt'],
    ['../../.profile', '.....profile'],
    ['notes\0\x85. . ', 'notes'],
    ...['...', 'com1.txt', 'NUL', 'con ', 'con .txt'].map((nothing) => [nothing, '']),
    ['console.log', 'console.log'],
    ['ä'.repeat(300), 'ä'.repeat(127)],
    [`${'a'.repeat(253)}😀`, 'a'.repeat(253)],
  ])
    assert.equal(sanitizeFilename(name), expected);
});

it('gives downloads that end together a name each', async (test) => {
  const { folder } = new FakeDesktop(test);
  mkdirSync(join(folder, 'taken'));
  const long = `${'a'.repeat(251)}.pdf`;
  for (const [name, ...expected] of [
    ['archive.tar.gz', 'archive.tar.gz', 'archive.tar (1).gz'],
    ['.profile', '.profile', '.profile (1)'],
    ['taken', 'taken (1)', 'taken (2)'],
    [long, long, `${'a'.repeat(247)} (1).pdf`],
  ]) {
    const paths = await Promise.all(expected.map(() => getUnusedFilename(join(folder, name))));
    assert.deepEqual(paths.map((path) => basename(path)).sort(), expected.sort());
  }
});

it('opens documents and media, going by their names', () => {
  const openable = ['notes.txt', 'SLIDES.PPTX', 'plan.pdf', 'photo.JPEG', 'clip.mp4'];
  const others = ['run.sh', 'photo.gif.bat', 'archive.zip', 'pdf', '.txt', 'start.desktop'];
  assert.deepEqual([...openable, ...others].filter(mayOpen), openable);
});
