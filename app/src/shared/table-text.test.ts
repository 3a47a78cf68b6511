import { expect, test } from 'vitest';
import { textOfFile } from './table-text.ts';

const utf16 = Buffer.from('\uFEFFנועה;05', 'utf16le');

test.each([
  ['UTF-16', utf16, 'נועה;05'],
  ['UTF-16 the other way round', Buffer.from(utf16).swap16(), 'נועה;05'],
  ['UTF-16 without its mark', Buffer.from('Größe', 'utf16le'), 'Größe'],
  ['UTF-8', Buffer.from('\uFEFFGröße;נועה'), 'Größe;נועה'],
  ['the Hebrew code page', Buffer.of(0xf0, 0xe5, 0xf2, 0xe4, 0x2c, 0x30, 0x35), 'נועה,05'],
  ['UTF-8 with a foreign byte', Buffer.concat([Buffer.from('Größe;נועה;'), Buffer.of(0xe9)]), 'Größe;נועה;'],
  ['the Western code page', Buffer.from('Größe;Müller;créée;\x80', 'latin1'), 'Größe;Müller;créée;€'],
])('a text in %s', (_encoding, bytes, text) => {
  expect(textOfFile(bytes)).toBe(text);
});
