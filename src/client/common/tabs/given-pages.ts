import { atom } from 'jotai'

/**
 * The person's own web pages that they added to a reply, as tab ids by chat. The chat's agents act in them as they stand, with everything that
 * was typed there. The tabs stay where the person has them. It lasts as long as the window.
 */
export const givenPagesAtom = atom<Readonly<Record<string, readonly string[]>>>({})

export const givePagesAtom = atom(null, (_get, set, chat: string, ids: readonly string[]) =>
  set(givenPagesAtom, ({ [chat]: given = [], ...others }) => ({ ...others, [chat]: Array.from(new Set([...given, ...ids])) })),
)
