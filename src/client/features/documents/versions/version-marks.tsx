import type { ReactNode } from 'react'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { cn } from '../../../kit/tools/cn.ts'
import { useVersionNamed } from './use-file-versions.ts'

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

/** The version number in the size of a tab's icon. */
const VersionMark = ({ number }: { number: number }) => (
  <span className="grid size-4 place-items-center text-[9px]/none font-semibold tracking-tight tabular-nums" data-slot="version-mark">
    v{number}
  </span>
)

/** The icon of a tab that shows a kept copy. Until the version's number is known, it is the file's own icon. */
export function VersionTabMark({ chatId, copy, fallback }: { chatId: ChatId; copy: string; fallback: ReactNode }) {
  const named = useVersionNamed(chatId, copy)
  return named ? <VersionMark number={named.number} /> : fallback
}
