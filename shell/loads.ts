// What the pages of a partition may load, and where it comes from: the program's rules, its own schemes, and the
// doubles of servers outside. Chromium stops only those requests that one of them is interested in.
import type { Channel, Protocol } from './chromium.ts';
import { routeOf, settings } from './computer.ts';
import { chromium, isOwnAddress } from './screen.ts';
import { concerns, type Headers, type RequestDetails, type ResourceType, type Session } from './session.ts';

/**
 * Pauses the requests of a page and decides for each pause whether it goes on, fails or is
 * answered here. watchLoads sets up one Chromium target and calls itself for the frames and
 * workers that attach to it, with the same session and main frame. What patterns() selects arrives
 * as a pause at judge, which hands those at the response stage to judgeAnswer. The rules and
 * handlers are read from the session at each pause, while the patterns have to be sent again when
 * they change, through the callback in watchers.
 */
const TYPES: Partial<Record<Protocol.Network.ResourceType, ResourceType>> = {
  Stylesheet: 'stylesheet',
  Script: 'script',
  Image: 'image',
  Font: 'font',
  XHR: 'xhr',
  Fetch: 'xhr',
  Ping: 'ping',
  Media: 'media',
  WebSocket: 'webSocket',
};

type Paused = Protocol.Fetch.requestPausedPayload;

/** The page's own document, and whether it may change for another. */
export type MainFrame = { id: string; mayNavigate(url: string, redirected: boolean): boolean };

/** A frame of another site is a page of its own to Chromium, and so is a worker: the rules follow them there. */
export function watchLoads(channel: Channel, session: Session, frame: MainFrame): Promise<unknown> {
  const { watchers } = session.webRequest;
  const enable = () => channel.send('Fetch.enable', { patterns: patterns(session) });
  // Sends the whole list again, built from the session's present rules. When the channel refuses
  // it, the callback leaves the set and is not called again.
  const changed = () => enable().catch(() => watchers.delete(changed));
  watchers.add(changed);
  channel.on('Fetch.requestPaused', (request) => {
    // A paused request waits for a verdict, so one whose handler or listener throws is failed
    // rather than left hanging.
    const fail = () => channel.send('Fetch.failRequest', { requestId: request.requestId, errorReason: 'Failed' });
    judge(channel, session, frame, request)
      .catch(fail)
      .catch(() => {});
  });
  channel.on('Target.attachedToTarget', async ({ sessionId }) => {
    await watchLoads((await chromium()).channel(sessionId), session, frame).catch(() => {});
  });
  // The order counts: a new target stands still until the last command, and by then the pausing
  // must have been asked for, or its first requests would slip through.
  return Promise.all([
    enable(),
    ...(session.userAgent ? [channel.send('Network.setUserAgentOverride', { userAgent: session.userAgent })] : []),
    channel.send('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: 'iframe' }, { type: 'worker' }],
    }),
    channel.send('Runtime.runIfWaitingForDebugger'),
  ]);
}

function patterns({ webRequest, protocol }: Session): Protocol.Fetch.RequestPattern[] {
  return [
    { resourceType: 'Document', requestStage: 'Request' },
    ...[...protocol.handlers.keys()].map((scheme) => ({ urlPattern: `${scheme}://*` })),
    ...(settings.doubles ? [{ urlPattern: 'https://*' }] : []),
    ...(webRequest.before ? ofTypes(webRequest.before.filter.types, 'Request') : []),
    ...(webRequest.received ? ofTypes(webRequest.received.filter.types, 'Response') : []),
  ];
}

/**
 * Reads TYPES backwards: ['xhr', 'subFrame'] gives XHR, Fetch and Document. No list of types gives
 * one pattern for everything.
 */
function ofTypes(types: ResourceType[] | undefined, requestStage: 'Request' | 'Response') {
  if (!types) return [{ urlPattern: '*', requestStage }];
  const names = Object.keys(TYPES) as Protocol.Network.ResourceType[];
  const wanted = names.filter((name) => types.includes(TYPES[name]!));
  if (types.includes('mainFrame') || types.includes('subFrame')) wanted.push('Document');
  return wanted.map((resourceType) => ({ resourceType, requestStage }));
}

/**
 * The first check that decides ends the matter, so a refused navigation reaches neither the rule
 * nor a scheme's handler.
 */
async function judge(channel: Channel, session: Session, frame: MainFrame, request: Paused): Promise<unknown> {
  const { requestId, request: asked, resourceType } = request;
  // Chromium reports the fragment apart from the address.
  const url = asked.url + (asked.urlFragment ?? '');
  const document = request.frameId === frame.id ? 'mainFrame' : 'subFrame';
  const type = resourceType === 'Document' ? document : (TYPES[resourceType] ?? 'other');
  const details: RequestDetails = { id: 0, url, method: asked.method, resourceType: type, timestamp: Date.now() };
  // Both stages arrive as the same event; a status or an error reason marks the response stage.
  if (request.responseStatusCode !== undefined || request.responseErrorReason) {
    return judgeAnswer(channel, session, request, details);
  }

  const refuse = (errorReason: Protocol.Network.ErrorReason) =>
    channel.send('Fetch.failRequest', { requestId, errorReason });
  if (type === 'mainFrame' && !frame.mayNavigate(url, !!request.redirectedRequestId)) return refuse('Aborted');
  if (isOwnAddress(url)) return channel.send('Fetch.continueRequest', { requestId });
  const rule = session.webRequest.before;
  if (rule && concerns(rule.filter, type, url)) {
    // The request stays paused until the listener calls back, at once or later.
    const verdict = await new Promise<{ cancel?: boolean }>((resolve) => rule.listener(details, resolve));
    if (verdict.cancel) return refuse('BlockedByClient');
  }
  // The keys have no colon: 'tvrfile:' is looked up as 'tvrfile'.
  const handler = session.protocol.handlers.get(new URL(url).protocol.slice(0, -1));
  if (handler) {
    // The headers go along so that a handler can answer a range with a part, which matters because
    // the body is then held in memory whole.
    const answer = await handler(new Request(url, { headers: asked.headers }));
    return channel.send('Fetch.fulfillRequest', {
      requestId,
      responseCode: answer.status,
      responseHeaders: [...answer.headers].map(([name, value]) => ({ name, value })),
      body: Buffer.from(await answer.arrayBuffer()).toString('base64'),
    });
  }
  const route = routeOf(url);
  if (!route) return refuse('NameNotResolved');
  // The url is given just when the route differs; the page goes on seeing the address that it
  // asked for.
  return channel.send('Fetch.continueRequest', { requestId, ...(route !== url && { url: route }) });
}

async function judgeAnswer(channel: Channel, session: Session, request: Paused, details: RequestDetails) {
  const { requestId, responseStatusCode: statusCode, responseStatusText = '', responseHeaders = [] } = request;
  const rule = session.webRequest.received;
  if (!statusCode || !rule || isOwnAddress(details.url) || !concerns(rule.filter, details.resourceType, details.url)) {
    return channel.send('Fetch.continueResponse', { requestId });
  }
  const headers: Record<string, string[]> = {};
  // Two lines spelled alike become one entry with two values; names that differ in case stay
  // apart.
  for (const { name, value } of responseHeaders) (headers[name] ??= []).push(value);
  const verdict = await new Promise<{ cancel?: boolean; responseHeaders?: Headers }>((resolve) => {
    const statusLine = `HTTP/1.1 ${statusCode} ${responseStatusText}`;
    rule.listener({ ...details, statusCode, statusLine, responseHeaders: headers }, resolve);
  });
  if (verdict.cancel) return channel.send('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' });
  // The verdict's headers replace the whole set, so without any the received ones are sent back. A
  // value may be a text or a list.
  const changed = Object.entries(verdict.responseHeaders ?? headers);
  return channel.send('Fetch.continueResponse', {
    requestId,
    responseCode: statusCode,
    responseHeaders: changed.flatMap(([name, values]) => [values].flat().map((value) => ({ name, value }))),
  });
}
