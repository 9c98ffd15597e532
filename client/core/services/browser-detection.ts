/**
 * Turns a user agent string into a browser with its version, a system name and a mobile flag, and
 * derives from browser and version which call features are offered. Browser and system are each
 * found by walking an ordered list of patterns in which the first match decides, so the order of
 * the entries is part of the logic. The functions keep no state and leave it to the caller to pass
 * the string. No pattern yields `ShellApp`: a caller that knows it runs in the shell has to set
 * it.
 */
export enum Browser {
  Chrome = 'chrome',
  Edge = 'edge',
  ShellApp = 'shellApp',
  Firefox = 'firefox',
  InternetExplorer = 'internetExplorer',
  Opera = 'opera',
  Other = 'other',
  Safari = 'safari',
}

export interface BrowserVersion {
  browser: Browser;
  fullVersion: string;
  majorVersion: number;
}

/** The first match wins: most browsers also name those they descend from. */
const browsers: readonly [Browser, RegExp][] = [
  [Browser.Edge, /Edge\/([^;\s)]+)/],
  [Browser.Opera, / OPR\/([^;\s)]+)/],
  [Browser.InternetExplorer, /(?:MSIE |Trident.* rv:)([^;\s)]+)/],
  [Browser.Chrome, /(?:Chrome|CriOS)\/([^;\s)]+)/],
  [Browser.Firefox, /(?:Firefox|FxiOS)\/([^;\s)]+)/],
  [Browser.Safari, /Version\/([^;\s)]+).*Safari/],
  [Browser.Safari, /Safari\/([^;\s)]+)/],
  [Browser.Other, /\/([^\s/;)]+)[^\s/]*$/],
];

/** First major version that offers calls. */
const callsSince: Partial<Record<Browser, number>> = {
  [Browser.Firefox]: 77,
  [Browser.Safari]: 12,
  [Browser.Chrome]: 80,
  [Browser.Edge]: 83,
  [Browser.ShellApp]: 0,
};

/**
 * Special entries stand before general ones. An iPhone also says "like Mac OS X" and Android also
 * says "Linux", so either would get the wrong name if those entries came first.
 */
const systems: readonly [RegExp, string][] = [
  [/Windows NT 10\.0/, 'Windows 10'],
  [/Windows NT 6\.3/, 'Windows 8.1'],
  [/Windows NT 6\.2/, 'Windows 8'],
  [/Windows NT 6\.1/, 'Windows 7'],
  [/Windows NT 6\.0/, 'Windows Vista'],
  [/Windows NT 5\.1/, 'Windows XP'],
  [/Windows/, 'Windows'],
  [/(?:iPhone|iPad|iPod).*OS 17/, 'iOS 17'],
  [/(?:iPhone|iPad|iPod).*OS 16/, 'iOS 16'],
  [/(?:iPhone|iPad|iPod).*OS 15/, 'iOS 15'],
  [/iPhone|iPad|iPod/, 'iOS'],
  [/Mac OS X 14/, 'macOS Sequoia'],
  [/Mac OS X 13/, 'macOS Ventura'],
  [/Mac OS X 12/, 'macOS Monterey'],
  [/Mac OS X 11/, 'macOS Big Sur'],
  [/Mac OS X 10[._]15/, 'macOS Catalina'],
  [/Mac OS X/, 'macOS'],
  [/Android (\d+\.\d+)/, 'Android $1'],
  [/Android/, 'Android'],
  [/Linux/, 'Linux'],
  [/FreeBSD/, 'FreeBSD'],
  [/ChromeOS/, 'Chrome OS'],
];

const mobile = /Android|webOS|iPhone|iPad|iPod|BB10|BlackBerry|IEMobile|Opera Mini|Mobile/i;

export function detectBrowser(userAgent: string): BrowserVersion {
  for (const [browser, pattern] of browsers) {
    const fullVersion = pattern.exec(userAgent)?.[1];
    // `parseInt` stops at the first dot, so "79.0.1" gives 79. A version that doesn't start with a
    // number gives NaN, which becomes 0.
    if (fullVersion) return { browser, fullVersion, majorVersion: parseInt(fullVersion, 10) || 0 };
  }
  return { browser: Browser.Other, fullVersion: '', majorVersion: 0 };
}

export function detectOS(userAgent: string): string {
  for (const [pattern, name] of systems) {
    const match = pattern.exec(userAgent);
    // Only a name with "$1" takes in the captured text: "14.0" makes "Android 14.0". The other
    // names come back unchanged.
    if (match) return name.replace('$1', match[1]);
  }
  return 'Unknown OS';
}

export const detectMobile = (userAgent: string): boolean => mobile.test(userAgent);

export function featuresOf(
  browser: Browser,
  majorVersion: number,
): { isVoipAvailable: boolean; isAudioLevelAvailable: boolean } {
  // A browser without an entry gets Infinity, which no version reaches: Opera 76 is refused. The
  // shell's entry is 0, so it passes even with version 0.
  const isVoipAvailable = majorVersion >= (callsSince[browser] ?? Infinity);
  return { isVoipAvailable, isAudioLevelAvailable: isVoipAvailable && browser !== Browser.Safari };
}
