import type { ReactNode } from 'react'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { cn } from '../../../kit/tools/cn.ts'
import { late } from '../../../kit/ui/late.tsx'
import type { OnOpenVersion } from './use-file-versions.ts'

const FileVersionRow = late(async () => (await import('./file-version-row.tsx')).FileVersionRow)

export type FileVersionRowProps = {
  chatId: ChatId
  /** Set if the pane shows the copy on top of its file. */
  isOverFile?: boolean
  onOpen: OnOpenVersion
  /** The path of what the pane shows, which is the file or one of its copies. */
  path: string
}

/**
 * A pane's normal row, or the row of a version while one is shown. CSS decides which of the two is visible by what the pane below has
 * rendered, so that a version and its row appear at the same moment.
 */
export const FileVersionRows = ({ children, versions }: { children: ReactNode; versions?: FileVersionRowProps }) => (
  <div className="group/rows flex-none">
    {versions && <FileVersionRow key={versions.chatId} {...versions} />}
    {/* Hidden, not unmounted, because screens have rendered their controls into it. */}
    <div
      className={cn(
        'group-has-[[data-version-row]:not([data-waits-for-copy])]/rows:hidden',
        'in-[[data-file-pane]:has([data-version-over]):not(:has([data-version-over]_[data-file-loading=quiet]))]:group-has-[[data-version-row]]/rows:hidden',
        'in-[[data-file-pane]:has([data-version-over]):has([data-version-under])]:group-has-[[data-version-row]]/rows:hidden',
      )}
    >
      {children}
    </div>
  </div>
)
