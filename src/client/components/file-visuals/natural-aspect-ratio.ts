import { useSyncExternalStore } from 'react'

/** The shape of every picture that was loaded in this window: its width over its height. */
const naturalAspectRatios = new Map<string, number>()
const readers = new Set<() => void>()

function subscribeToNaturalAspectRatios(onChange: () => void): () => void {
  readers.add(onChange)
  return () => readers.delete(onChange)
}

export function recordNaturalAspectRatio(url: string, { naturalHeight, naturalWidth }: HTMLImageElement): void {
  if (naturalAspectRatios.has(url)) return
  naturalAspectRatios.set(url, naturalWidth / naturalHeight)
  for (const reader of readers) reader()
}

/** The shape of a picture as soon as it has been loaded anywhere in the window. */
export const useNaturalAspectRatio = (previewImageUrl: string | undefined): number | undefined =>
  useSyncExternalStore(subscribeToNaturalAspectRatios, () => (previewImageUrl ? naturalAspectRatios.get(previewImageUrl) : undefined))
