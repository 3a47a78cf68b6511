import { expect, test, vi } from 'vitest';
import {
  isUnseenPlace,
  NO_USUAL_PATH,
  openNetworkPlaces,
  serverOf,
  usualWindowsPath,
} from './network-path.ts';

const computer = () => ({ names: ['till', '192.168.1.5', 'fe80::1'], systemFolder: 'C:\\Windows' });

test.each([
  ['\\\\?\\C:\\Bakery\\a.txt', 'C:\\Bakery\\a.txt'],
  ['//./c:/Bakery/a.txt', 'c:\\Bakery\\a.txt'],
  ['\\??\\C:\\a.txt', 'C:\\a.txt'],
  ['\\\\localhost\\C$\\Bakery\\a.txt', 'C:\\Bakery\\a.txt'],
  ['//LOCALHOST./c$', 'c:\\'],
  ['\\\\127.0.0.1@80\\C$\\a.txt', 'C:\\a.txt'],
  ['\\\\127.1\\C$\\a.txt', 'C:\\a.txt'],
  ['\\\\0x7f000001\\C$\\a.txt', 'C:\\a.txt'],
  ['\\\\--1.ipv6-literal.net\\C$\\a.txt', 'C:\\a.txt'],
  ['\\\\fe80--1s4.ipv6-literal.net\\C$\\a.txt', 'C:\\a.txt'],
  ['\\\\TILL.bakery.example\\C$\\a.txt', 'C:\\a.txt'],
  ['\\\\192.168.1.5\\ADMIN$\\win.ini', 'C:\\Windows\\win.ini'],
  ['\\\\?\\UNC\\till\\C$\\a.txt', 'C:\\a.txt'],
  ['//?/UNC/oven/recipes/rye.txt', '\\\\oven\\recipes\\rye.txt'],
  ['//oven/recipes/rye.txt', '\\\\oven\\recipes\\rye.txt'],
  ['\\\\tiller\\C$\\a.txt', '\\\\tiller\\C$\\a.txt'],
  ['\\Bakery\\a.txt', '\\Bakery\\a.txt'],
  ['C:/Bakery/.env::$data', 'C:\\Bakery\\.env'],
])('%s is %s', (path, usual) => {
  expect(usualWindowsPath(path, computer)).toBe(usual);
});

test.each([
  '\\\\till\\Users\\maya\\a.txt',
  '\\\\?\\GLOBALROOT\\Device\\Mup\\oven\\recipes',
  '\\\\.\\pipe\\a',
  '\\\\?\\UNC\\?\\C:\\a',
])('%s is refused: no rule could know it', (path) => {
  expect(() => usualWindowsPath(path, computer)).toThrow(NO_USUAL_PATH);
});

test('a place on another computer is looked at only below what the owner opened', () => {
  vi.stubGlobal('process', { ...process, platform: 'win32' });
  openNetworkPlaces(() => ['\\\\oven\\recipes', 'C:\\Bakery']);
  const unseen = ['\\\\oven\\recipes\\rye.txt', '//OVEN/recipes/a', '\\\\oven\\recipes2', 'C:\\a'].map(
    isUnseenPlace,
  );
  expect(unseen).toEqual([false, false, true, false]);
  expect(serverOf('\\\\oven\\recipes')).toBe('oven');
  openNetworkPlaces(() => []);
  vi.unstubAllGlobals();
});
