// The browser for tests, measurements and pictures: the Chromium of this machine, without a window.
import { existsSync } from 'node:fs';
import { type Browser, chromium, type LaunchOptions } from 'playwright-core';
import { CHROMIUM, WINDOWLESS } from '../shell/places.ts';

/** The first one costs a third less. */
const PLACES = [WINDOWLESS, CHROMIUM, '/usr/bin/chromium', '/usr/bin/chromium-browser', '/usr/bin/google-chrome'];
/**
 * What Playwright switches off, since a second list replaces its own, and the two panels under the address line: each
 * window starts a process for them, which costs a third of what a page costs.
 */
const OFF = [
  ...['AvoidUnnecessaryBeforeUnloadCheckSync', 'DestroyProfileOnBrowserClose', 'HttpsUpgrades'],
  ...['HttpsFirstBalancedModeAutoEnable', 'LensOverlay', 'MediaRouter', 'PaintHolding', 'OptimizationHints'],
  ...['SuppressFullscreenFromUnfocusedView', 'ThirdPartyStoragePartitioning', 'AvoidCorsURLLoaderRestartOnRedirect'],
  ...['TcpPortRandomizationWin', 'NetworkTimeServiceQuerying', 'AimEnabled', 'PreconnectToSearch'],
  ...['WebUIOmniboxPopup', 'WebUIOmniboxAimPopup'],
];
/** Songs play without a click, and nobody outside is asked. */
const FLAGS = [
  '--autoplay-policy=no-user-gesture-required',
  '--no-sandbox',
  `--disable-features=${OFF}`,
  '--host-resolver-rules=MAP * ~NOTFOUND, EXCLUDE 127.0.0.1, EXCLUDE *.localhost',
];

/** Milliseconds that the browser may take for anything. Only for what never comes: the computer may be busy with other things. */
const PATIENCE = 150_000;

export async function launchBrowser(options: LaunchOptions = {}): Promise<Browser> {
  const browser = await chromium.launch({
    executablePath: process.env['CHROMIUM'] || PLACES.find(existsSync),
    args: FLAGS,
    // They take room in the programs, so they do here.
    ignoreDefaultArgs: ['--hide-scrollbars'],
    timeout: PATIENCE,
    ...options,
  });
  return browser.on('context', (context) => context.setDefaultTimeout(PATIENCE));
}
