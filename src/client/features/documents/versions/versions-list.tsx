import { Check } from 'lucide-react'
import { cn } from '../../../kit/tools/cn.ts'
import { nameOfPath } from '../../../../shared/host-path.ts'
import { formatRelativeTime } from '../../../kit/tools/relative-time.ts'
import { useNow } from '../../../kit/hooks/use-now.ts'
import type { FileVersion, FileVersionHistory } from './use-file-versions.ts'
import { VersionTag } from './version-marks.tsx'
import { lineOf } from './version-words.ts'

type VersionsListProps = {
  history: FileVersionHistory
  onPick: (version: FileVersion) => void
  /** The path of what the pane shows, which is the file or one of its copies. */
  path: string
}

/** A file's versions, the newest first. */
export function VersionsList({ history: { file, versions, viewing }, onPick, path }: VersionsListProps) {
  const today = useNow().getTime()
  return (
    <div className="flex min-h-0 flex-col" data-slot="versions-list">
      <h3 className="px-3 pt-2.5 pb-1 text-xs font-medium text-muted-foreground">Versions from this chat</h3>
      <ul className="min-h-0 overflow-y-auto p-1">
        {versions.map((version) => (
          <VersionRow
            isShown={version.copy !== undefined && (version.copy === path || (version.now && !viewing))}
            key={`${version.number} ${version.hash}`}
            name={nameOfPath(file)}
            onPick={() => onPick(version)}
            today={today}
            version={version}
          />
        ))}
      </ul>
    </div>
  )
}

type VersionRowProps = { isShown: boolean; name: string; onPick: () => void; today: number; version: FileVersion }

function VersionRow({ isShown, name, onPick, today, version }: VersionRowProps) {
  const { at, copy, now, number } = version
  const line = lineOf(version) || name
  return (
    <li>
      <button
        aria-current={isShown || undefined}
        className={cn(
          'flex w-full min-w-0 items-center gap-2 rounded-sm px-2 py-1.5 text-left text-sm outline-none hover:bg-accent focus-visible:bg-accent disabled:opacity-50 disabled:hover:bg-transparent',
          isShown && 'bg-brand-soft',
        )}
        disabled={copy === undefined && !now}
        onClick={onPick}
        type="button"
      >
        <VersionTag number={number} />
        <span className="min-w-0 flex-1">
          <span className="block truncate">{line}</span>
          <span className="block truncate text-xs text-muted-foreground tabular-nums">
            {now && 'Current version · '}
            {formatRelativeTime(at, today)}
          </span>
        </span>
        {isShown && <Check aria-hidden className="shrink-0 text-brand-ink" size={14} strokeWidth={2} />}
      </button>
    </li>
  )
}
