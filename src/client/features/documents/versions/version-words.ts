/*
 * Turns a version's facts into the line that describes it. Being away wins over the kind, and a
 * reply is described by its own label.
 */
import type { FileVersion } from './use-file-versions.ts'

type Told = Pick<FileVersion, 'away' | 'from' | 'kind' | 'label'>

export function lineOf({ away, from, kind, label }: Told): string {
  if (away) return 'Kept on your other computer'
  switch (kind) {
    case 'before-restore':
      return 'Before you restored a version'
    case 'original':
      return 'Before this chat changed it'
    case 'restored':
      return from === undefined ? 'You restored a version' : `You restored v${from}`
    case 'reply':
      return label
  }
}
