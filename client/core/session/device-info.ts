/** What the user agent tells about the machine; the names are those of the client's identity string. */
export interface DeviceInfos {
  os: string;
  os_version: string;
  browser: string;
  browser_version: string;
}

/** First match wins: newer browsers also carry the names of older ones, phones those of desktops. */
const SYSTEMS: [string, RegExp][] = [
  ['Windows', /Windows NT ([\d.]+)/],
  ['Android', /Android ([\d.]+)/],
  ['iOS', /(?:iPhone|iPad|iPod).*? OS ([\d_]+)/],
  ['macOS', /Mac OS X ([\d_.]+)/],
  ['ChromeOS', /CrOS \S+ ([\d.]+)/],
  ['Linux', /Linux()/],
];

const BROWSERS: [string, RegExp][] = [
  ['Edge', /Edg(?:e|A|iOS)?\/([\d.]+)/],
  ['Opera', /OPR\/([\d.]+)/],
  ['Firefox', /(?:Firefox|FxiOS)\/([\d.]+)/],
  ['Chrome', /(?:Chrome|CriOS)\/([\d.]+)/],
  ['Safari', /Version\/([\d.]+).*Safari/],
];

export function readDeviceInfos(userAgent: string): DeviceInfos {
  const [os, osVersion] = firstMatch(SYSTEMS, userAgent);
  const [browser, browserVersion] = firstMatch(BROWSERS, userAgent);
  return { os, os_version: osVersion.replaceAll('_', '.'), browser, browser_version: browserVersion };
}

function firstMatch(table: [string, RegExp][], userAgent: string): [string, string] {
  for (const [name, pattern] of table) {
    const match = pattern.exec(userAgent);
    if (match) return [name, match[1]];
  }
  return ['unknown', ''];
}
