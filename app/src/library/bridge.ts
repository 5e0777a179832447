// What the page asks about the music on this computer.
import type { TitleCodes } from '../../common/title-codes.ts';
import { request } from '../bridge/kinds.ts';

export const LIBRARY = {
  titleCodes: request<() => TitleCodes>(),
};
