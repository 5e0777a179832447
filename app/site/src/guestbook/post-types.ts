// The messages of the guestbook, as they are kept and as visitors get them. The pages' scripts share this file.

export interface Post {
  id: string;
  name: string;
  text: string;
  at: string;
  /** The song that it is about. */
  track?: string;
  /** Of members: their number, the sign that they are one, avatar and page, and the site of an artist. */
  m?: number;
  mv?: true;
  a?: string;
  c?: string;
  ar?: string;
  /** For the writer and the artist only. */
  secret?: true;
  reply?: { text: string; at: string };
  edited_at?: string;
}

/** What others may know of it. Of a secret message that isn't theirs they learn only when it was written. */
export interface PublicPost
  extends Partial<Pick<Post, 'name' | 'text' | 'track' | 'mv' | 'a' | 'c' | 'secret' | 'reply'>> {
  id: string;
  at: string;
  /** The name once more. */
  n?: string;
  /** Written by an artist. */
  ar?: true;
  edited_at?: string;
  /** Whoever asked wrote it. */
  mine?: true;
}

export interface PostPage<T = Post> {
  page: number;
  pages: number;
  total: number;
  posts: T[];
}
