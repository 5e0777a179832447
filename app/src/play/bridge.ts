// What the page asks and hears about plays and likes, and about the texts beside a song.
import { type Answer, event, request } from '../bridge/kinds.ts';

export type PlayReport = { track_id: number; played_seconds: number; source: string };
export type OutboxState = { pending: number; sent_at: number };
export type SendResult = Answer<{ sent: number; counted: number }>;

export type PromptAnswer = { state: 'login' | 'private' | 'off' } | { state: 'public'; text: string };

export const PLAY = {
  outboxStart: request<(deviceId: string) => OutboxState>(),
  queuePlay: request<(play: PlayReport) => void>(),
  queueLike: request<(trackId: number, liked: boolean) => void>(),
  sendNow: request<() => SendResult>(),
  onOutbox: event<OutboxState>(),

  lyrics: request<(url: string) => string | null>(),
  prompt: request<(trackId: number) => PromptAnswer>(),
};
