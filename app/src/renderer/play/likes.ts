// The songs that the listener likes: the heart buttons wherever they are shown, and whose likes these are. A member's
// own take the place of this computer's for as long as they are signed in.
import { isCat } from '../frame/catalog.ts';
import { toast } from '../frame/dialogs.ts';
import { onMember, paint, routed } from '../frame/registry.ts';
import { S, type TrackId, tvr } from '../frame/state.ts';
import { isNumber, store } from '../frame/store.ts';
import { t } from '../frame/text.ts';

/** Likes a song of the catalog, or takes the like back. */
export function toggleLike(id: TrackId): void {
  if (!isCat(id)) return;
  const liked = !S.likes.has(id);
  if (liked) {
    S.likes.add(id);
    S.likeAt[id] = Date.now();
  } else {
    S.likes.delete(id);
    delete S.likeAt[id];
  }
  store.set(S.me ? 'likesM' : 'likes', [...S.likes]);
  store.set('likeAt', S.likeAt);
  void tvr.queueLike(id, liked);
  toast(t(liked ? 'like.on' : 'like.off'));
  paintHearts();
  paint('now', 'lib');
}

/** Shows every like button on the page as the like set has it. */
function paintHearts(): void {
  for (const button of document.querySelectorAll<HTMLElement>('[data-like]')) {
    const liked = S.likes.has(Number(button.dataset['like']));
    button.classList.toggle('liked', liked);
    button.classList.toggle('on', liked);
    button.setAttribute('aria-pressed', String(liked));
    button.querySelector('use')?.setAttribute('href', liked ? '#i-heart-f' : '#i-heart');
  }
}

routed('data-like', ({ dataset }) => toggleLike(Number(dataset['like'])));

onMember((member, changed) => {
  if (member) {
    S.likes = new Set(Array.isArray(member.likes) ? member.likes : store.list<number>('likesM', isNumber));
    store.set('likesM', [...S.likes]);
  } else if (changed) {
    S.likes = new Set(store.list<number>('likes', isNumber));
    store.set('likesM', []);
  }
  paintHearts();
});
