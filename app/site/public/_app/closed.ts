// Says in the visitor's language that the site is closed. Without the texts the page keeps its English words.
void speak();

async function speak(): Promise<void> {
  const texts = globalThis.TVR as Partial<TvrGlobal> | undefined;
  if (!texts?.setLang) return;
  await TVR.setLang(TVR.pickLang('en'));
  document.title = TVR.t('closed.title');
  for (const place of document.querySelectorAll<HTMLElement>('[data-t]')) {
    place.textContent = TVR.t(place.dataset['t']!);
  }
}
