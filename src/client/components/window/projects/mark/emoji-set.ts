import { useEffect, useState } from 'react'

/** An emoji with its name in words, of a group of related ones. */
export type Emoji = { unicode: string; label: string; group: number }

let loading: Promise<readonly Emoji[]> | undefined

/** Loaded with the first picker that wants it, and then kept. */
const loadEmojiSet = () =>
  (loading ??= import('emojibase-data/en/compact.json').then(
    ({ default: all }) => (all as Partial<Emoji>[]).filter((each): each is Emoji => each.group !== undefined),
    (error: unknown) => {
      loading = undefined
      throw error
    },
  ))

/** Every emoji; none until they are there. */
export function useEmojiSet(): readonly Emoji[] {
  const [set, show] = useState<readonly Emoji[]>([])
  useEffect(() => {
    let isWanted = true
    loadEmojiSet().then(
      (loaded) => isWanted && show(loaded),
      () => {},
    )
    return () => {
      isWanted = false
    }
  }, [])
  return set
}
