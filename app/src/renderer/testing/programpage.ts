// The program as it is, with its registry in reach, for the test that follows every control.
import '../app.ts';
import { go } from '../frame/nav.ts';
import { registered } from '../frame/registry.ts';
import { S } from '../frame/state.ts';

const program = { S, go, registered };
export type Program = typeof program;
Object.assign(globalThis, { program });
