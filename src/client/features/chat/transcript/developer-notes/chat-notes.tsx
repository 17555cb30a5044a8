/*
 * Shows the notes layer only while both its atom and the tab's developer mode are on, and imports
 * the layer's code dynamically.
 */
import { useAtomValue } from 'jotai'
import { chatNotesAtom } from '../../../../common/base/developer-strip.ts'
import { useTabDeveloperMode } from '../../../../common/base/use-developer-mode.ts'
import { whenDrawn } from '../../../../kit/ui/late.tsx'
import type { DeveloperNotesLayerProps } from './developer-notes-layer.tsx'

const DeveloperNotesLayer = whenDrawn(async () => (await import('./developer-notes-layer.tsx')).DeveloperNotesLayer)

/** The developer notes of a live transcript, if they are turned on. */
export function ChatNotes(props: DeveloperNotesLayerProps) {
  // Read on its own line, because a hook after `&&` would be skipped whenever the left side is
  // false.
  const isWanted = useAtomValue(chatNotesAtom)
  return useTabDeveloperMode() && isWanted && <DeveloperNotesLayer {...props} />
}
