import { useEffect, useState } from 'react'

/** An emoji with its name. `group` is the number of its category. */
export type Emoji = { unicode: string; label: string; group: number }

let loading: Promise<readonly Emoji[]> | undefined

/** Loads the emoji when a picker first needs them, and then keeps them. */
const loadEmojiSet = () =>
  (loading ??= import('emojibase-data/en/compact.json').then(
    ({ default: all }) => (all as Partial<Emoji>[]).filter((each): each is Emoji => each.group !== undefined),
    (error: unknown) => {
      loading = undefined
      throw error
    },
  ))

/** All emoji. Empty until they have loaded. */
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
