// The number under which this computer's plays are counted. It says nothing about the listener and lasts as long as the
// page's storage.
import { store } from './store.ts';

const stored = store.get('device', '');

export const DEVICE = /^pc[0-9a-z]{22}$/.test(stored) ? stored : newDevice();

function newDevice(): string {
  const bytes = [...crypto.getRandomValues(new Uint8Array(12))];
  const device =
    'pc' +
    bytes
      .map((byte) => byte.toString(36).padStart(2, '0'))
      .join('')
      .slice(0, 22);
  store.set('device', device);
  return device;
}
