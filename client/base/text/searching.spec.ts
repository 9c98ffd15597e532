/*
 * Checks that text and term are folded alike before they are compared.
 */
import { contains } from './searching';

// "STRASSE " matches since ß becomes ss and the term is trimmed.
it.each([
  ['José Ibarra', 'jose'],
  ['Übersicht.pdf'.normalize('NFD'), 'Übersicht'],
  ['الإدارة', 'الادارة'],
  ['ＡＢＣ株式会社', 'abc'],
  ['Łukasz Østergård, Nguyễn Văn Đức', 'lukasz ostergard, nguyen van duc'],
  ['Hauptstraße', 'STRASSE '],
  ['ΛΟΓΟΣ', 'λόγος'],
])('finds %s by "%s"', (text, term) => expect(contains(text, term)).toBe(true));

it('tells other words apart', () => expect(contains('José', 'Josua')).toBe(false));
