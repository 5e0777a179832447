// A section for the tests of the frame: one of each thing that a section can register. It is no part of the site.
import { html } from '../../../../../common/html.ts';
import { api, saveNext } from '../api.ts';
import { action, card, change, form, tab } from '../registry.ts';
import { loaded, loadedUi, S, type Ui } from '../state.ts';
import '../../admin.ts';

// Has no `draw` of its own, unlike the second tab: what it shows comes from the card below that
// names it.
tab({ id: 'probe', at: 900, group: 'site', label: 'studio.sec.basic' });
tab({ id: 'probe2', at: 901, group: 'site', label: 'studio.sec.menu', draw: () => html`<h2>Other</h2>` });

card('probe', {
  id: 'probe',
  at: 1,
  // Draws from the state alone, so a saved value shows after a redraw only if the handlers below
  // have put it there. `S.ui` may still be empty, and then the output is too.
  draw: ({ site }) => html`<h2>Probe</h2><div>
    <form id="probe-form">
      <label>Name <input id="probe-name" value="${site.name}"></label>
      <label>About <textarea name="about">${site.description}</textarea></label>
      <button class="btn">Send</button>
      <p class="msg err" role="alert" data-error></p>
    </form>
    <label>Alone <input id="probe-alone" value=""></label>
    <label class="switch"><input type="checkbox" id="probe-likes" ${!site.likes_off && html`checked`}>Likes</label>
    <button type="button" class="btn" data-act="probe-menu" data-id="pop">Pop</button>
    <button type="button" class="btn" data-act="probe-menu" data-id="rock">Rock</button>
    <output>${S.ui?.menus.map(({ main }) => main).join(' ')}</output></div>`,
});

form('probe-form', async (sent) => {
  // `FormData` holds only fields with a `name`. The name input has just an id, so it is read from
  // the form by that.
  const fields = new FormData(sent);
  const name = sent.querySelector<HTMLInputElement>('#probe-name')!.value;
  const { site } = await api('PUT', '/api/admin/site', { name, description: fields.get('about') });
  Object.assign(loaded().site, site);
});

// This box stands outside the form and is sent by itself, with no other field of the site.
change('#probe-likes', async (box) => {
  const { site } = await api('PUT', '/api/admin/site', { likes: box.checked });
  Object.assign(loaded().site, site);
});

action('probe-menu', async ({ dataset }) => {
  const main = dataset['id']!;
  // A function and not a finished record: each call takes the menus together with the etag that
  // belongs to them. With two menus in the state, the new one gets the id `m2`.
  const body = () => {
    const { menus, etag } = loadedUi();
    return { menus: [...menus, { id: `m${menus.length}`, main, sub: '', label: '' }], etag };
  };
  // The answer has to be in the state before the redraw below, or the output would still list the
  // old menus.
  await saveNext<Ui>('PUT', '/api/admin/menus', body, (ui) => {
    S.ui = ui;
  });
  TVR.admin.render();
});
