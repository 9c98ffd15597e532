/*
 * Tests link search on plain text first, then the wrapping of links in markup, where matches in
 * the decoded text have to be mapped back to the escaped source.
 */
import { findLinks, linkifyString } from './linkify';

/**
 * Builds the expected anchor; href and text differ only where the address gets encoded.
 */
const anchor = (href: string, text = href, target = '_blank') =>
  `<a class="linkified" target="${target}" rel="noopener noreferrer" href="${href}">${text}</a>`;

it('finds addresses with and without scheme, mail addresses and network shares', () => {
  const text = 'see tolvarin.de, http://a.test/x?y=1. me@b.de or smb://files/team //c.test';
  expect(findLinks(text).map(({ schema, url }) => [schema, url])).toEqual([
    ['', 'http://tolvarin.de'],
    ['http:', 'http://a.test/x?y=1'],
    ['mailto:', 'mailto:me@b.de'],
    ['smb:', 'smb://files/team'],
    ['//', 'http://c.test'],
  ]);
  // The full stop after the second address ends the sentence and must stay outside the link.
  expect(findLinks(text).map(({ index, lastIndex }) => text.slice(index, lastIndex))[1]).toBe(
    'http://a.test/x?y=1',
  );
  // A file name or a missing space after a full stop can look like a domain without scheme; such
  // matches are dropped.
  for (const plain of ['', 'see README.md, setup.py', 'That is ok.So we go'])
    expect(findLinks(plain), plain).toEqual([]);
});

// An escaped &amp; belongs to the address, while &gt; and &nbsp; end it. Existing escapes such as
// %20 are not encoded twice, and "100%" stays as written because it cannot be decoded.
it.each([
  ['no link &amp; <b>no</b> "change"', 'no link &amp; <b>no</b> "change"'],
  ['a &amp; http://a.test b', `a &amp; ${anchor('http://a.test')} b`],
  ['http://a.test/?x=1&amp;y=2', anchor('http://a.test/?x=1&amp;y=2')],
  ['&lt;http://a.test/x&gt;', `&lt;${anchor('http://a.test/x')}&gt;`],
  ['http://a.test/x&nbsp;y', `${anchor('http://a.test/x')}&nbsp;y`],
  ['smb://files/team', anchor('smb://files/team', 'smb://files/team', '')],
  ['http://a.test/a%20b%2Fc', anchor('http://a.test/a%20b%2Fc')],
  ['http://a.test/ü', anchor('http://a.test/%C3%BC', 'http://a.test/ü')],
  ['http://a.test/100%', anchor('http://a.test/100%')],
  [
    '<a href="http://a.test">http://a.test</a> <img alt="http://b.test">',
    '<a href="http://a.test">http://a.test</a> <img alt="http://b.test">',
  ],
])('%s', (html, expected) => expect(linkifyString(html)).toBe(expected));
