// Which extra fields the service defines, and how old that list is.
import { html, type Markup } from '../../../../../common/html.ts';
import { fmtClock } from '../../shared/formats.ts';
import { t } from '../../shared/texts.ts';
import type { SiteError } from '../../shared/tvr.ts';
import { api } from '../api.ts';
import { render } from '../frame.ts';
import { action, card } from '../registry.ts';
import { type AdminState, loaded, normalizeState, type Raw } from '../state.ts';
import { line, say } from './lines.ts';

/** Not a fault: there just are no fields. */
const NONE = 'err.fields.none';

card('site', {
  id: 'fields',
  at: 100,
  draw: ({ fields }) => html`
    <h2 data-help="help.site.fields">${t('fields.title')}</h2>
    <div class="stack">
      <p class="muted">${t('fields.help')}</p>
      ${status(fields)}
      <div class="row">
        <button type="button" class="btn small" data-act="fields-update" data-help="help.site.fields_update" data-help-after>${t('fields.update')}</button>
        ${line('fields-msg')}
      </div>
    </div>`,
});

/**
 * A list and an error can show together: when an update fails, the stored list stays in view with
 * the reason below it. `NONE` changes the sentence instead of adding an error line.
 */
function status({ doc, ok_at, error }: AdminState['fields']): Markup {
  const { code } = (error ?? {}) as SiteError;
  // Deprecated fields are not counted, so 5 fields of which 2 are deprecated show as 3.
  const count = doc?.fields.filter((field) => field.status !== 'deprecated').length;
  // A missing time, or one that formats to nothing, shows as a dash.
  const time = (typeof ok_at === 'string' && fmtClock(ok_at)) || '-';
  const text = doc
    ? t('fields.version', { v: doc.version, n: count, time })
    : t(code === NONE ? 'fields.none' : 'fields.never');
  return html`<p>${text}</p>${code && code !== NONE && html`<p class="msg err">${failed(error as SiteError)}</p>`}`;
}

function failed(error: SiteError): string {
  return t('fields.failed', { reason: TVR.errText(error) });
}

interface Updated {
  result: { changed: boolean; version: number | null; error: SiteError | null };
  fields: Raw;
  app?: AdminState['app'];
}

action('fields-update', async () => {
  say('fields-msg', t('admin.loading'), 'muted');
  try {
    const { result, fields, app } = await api<Updated>('POST', '/api/admin/fields');
    const state = loaded();
    // Only the `fields` part of the normalized state is taken over, so the rest of the loaded
    // state is kept. `app` is optional in the answer and keeps its old value when absent.
    Object.assign(state, { fields: normalizeState({ fields }).fields, app: app ?? state.app });
    render();
    // The request can succeed and still carry an error in `result`, which comes first here. `NONE`
    // passes this test, and without a change it ends in the last branch, where the state stored
    // above decides between "same" and "none".
    if (result.error && result.error.code !== NONE) say('fields-msg', failed(result.error), 'err');
    else if (result.changed) say('fields-msg', t('fields.updated', { v: result.version }));
    else say('fields-msg', t(state.fields.doc ? 'fields.same' : 'fields.none'));
  } catch (error) {
    // This is for a request that failed as a whole. The message replaces the loading text, which
    // would otherwise stay.
    say('fields-msg', TVR.errText(error as SiteError), 'err');
  }
});
