// Makes the preview of a skin work inside its frame, which the browser treats as another site: icons come from sprites
// within the page, since their files are out of reach, and links lead nowhere else.

/** The address of a symbol in one of the site's sprites: the sprite's first letter, and the symbol's name. */
const SPRITE = /^\/_app\/(i)cons\.svg(?:\?[^#]*)?#(.+)$|^\/_app\/(s)ocials\.svg(?:\?[^#]*)?#(.+)$/;

let isPlanned = false;

repair();
new MutationObserver(() => {
  if (isPlanned) return;
  isPlanned = true;
  requestAnimationFrame(repair);
}).observe(document, { childList: true, subtree: true });

// Before the page's own handlers, which go on as usual.
document.addEventListener(
  'click',
  (event) => {
    const address = (event.target as Element).closest('a[href]')?.getAttribute('href');
    if (!address) return;
    event.preventDefault();
    // Browsers take even a link within this page for one to the page around the frame.
    if (address.startsWith('#')) location.hash = address;
  },
  true,
);

function repair(): void {
  isPlanned = false;
  for (const use of document.querySelectorAll('use')) {
    const [, icon, iconName, social, socialName] = SPRITE.exec(use.getAttribute('href') ?? '') ?? [];
    const name = iconName ?? socialName;
    if (name) use.setAttribute('href', `#${icon ?? social}-${name}`);
  }
}
