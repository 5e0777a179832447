// Who is signed in: the account's part of the shared state. Owner: member.ts
import type { Member } from '../../account/bridge.ts';

export const ACCOUNT = {
  me: null as Member | null,
};
