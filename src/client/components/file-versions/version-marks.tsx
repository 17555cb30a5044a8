import type { ReactNode } from 'react'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { cn } from '../../lib/cn.ts'
import { useVersionNamed } from './use-file-versions.ts'

/** The version label, such as "v3". */
export const VersionTag = ({ className, number }: { className?: string; number: number }) => (
  <span
    className={cn(
      'inline-flex h-4.5 shrink-0 items-center rounded-xs bg-secondary px-1 text-2xs font-medium text-soft-foreground tabular-nums',
      className,
    )}
    data-slot="version-tag"
  >
    v{number}
  </span>
)

/** The same as a tab's mark. */
const VersionMark = ({ number }: { number: number }) => (
  <span className="grid size-4 place-items-center text-[9px]/none font-semibold tracking-tight tabular-nums" data-slot="version-mark">
    v{number}
  </span>
)

/** The mark of a tab that shows a kept copy; the file's own until its number is known. */
export function VersionTabMark({ chatId, copy, fallback }: { chatId: ChatId; copy: string; fallback: ReactNode }) {
  const named = useVersionNamed(chatId, copy)
  return named ? <VersionMark number={named.number} /> : fallback
}
