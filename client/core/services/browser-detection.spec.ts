/*
 * Runs the detection functions over a table of user agent strings, where a row gives the expected
 * browser, major version, system name and whether calls and audio levels are offered. Several
 * agents name more than one browser or system, so the table also guards the order of the pattern
 * lists.
 */
import { Browser, detectBrowser, detectMobile, detectOS, featuresOf } from './browser-detection';

/**
 * Shared by the macOS and the iPhone row. The version is read from "Version/16.4", so both expect
 * 16 and not the 605 behind "Safari/".
 */
const safari = 'AppleWebKit/605.1.15 (KHTML, like Gecko) Version/16.4 Safari/605.1.15';

it.each([
  [
    'Mozilla/5.0 (Windows NT 10.0; Win64) Chrome/79.0.1 Safari/537.36',
    Browser.Chrome,
    79,
    'Windows 10',
    false,
    false,
  ],
  [
    'Mozilla/5.0 (Windows NT 10.0) Chrome/120.0 Safari/537.36 Edg/120.0',
    Browser.Chrome,
    120,
    'Windows 10',
    true,
    true,
  ],
  [
    'Mozilla/5.0 (Windows NT 10.0) Chrome/90.0 Safari/537.36 OPR/76.0',
    Browser.Opera,
    76,
    'Windows 10',
    false,
    false,
  ],
  [
    'Mozilla/5.0 (X11; Linux x86_64; rv:128.0) Gecko/20100101 Firefox/128.0',
    Browser.Firefox,
    128,
    'Linux',
    true,
    true,
  ],
  [
    `Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) ${safari}`,
    Browser.Safari,
    16,
    'macOS Catalina',
    true,
    false,
  ],
  [
    `Mozilla/5.0 (iPhone; CPU iPhone OS 17_4 like Mac OS X) ${safari}`,
    Browser.Safari,
    16,
    'iOS 17',
    true,
    false,
  ],
  [
    'Mozilla/5.0 (Linux; Android 14.0; Pixel) Chrome/120.0 Mobile Safari/537.36',
    Browser.Chrome,
    120,
    'Android 14.0',
    true,
    true,
  ],
  [
    'Mozilla/5.0 (Windows NT 6.1; Trident/7.0; rv:11.0) like Gecko',
    Browser.InternetExplorer,
    11,
    'Windows 7',
    false,
    false,
  ],
])('%s', (userAgent, browser, majorVersion, os, calls, levels) => {
  expect(detectBrowser(userAgent)).toMatchObject({ browser, majorVersion });
  expect(detectOS(userAgent)).toBe(os);
  // Takes browser and version from the row, so the thresholds are tested apart from the detection.
  expect(featuresOf(browser, majorVersion)).toEqual({
    isVoipAvailable: calls,
    isAudioLevelAvailable: levels,
  });
  // Computed instead of listed: a row for another mobile system needs this pattern widened.
  expect(detectMobile(userAgent)).toBe(/iPhone|Android/.test(userAgent));
});
