/*
 * Offers the app's log in two ways: a button that saves it to a file, and a box that shows its end
 * inside Settings. Saving is a mutation whose result is reported in toasts. The box is mounted
 * only while it is expanded, and its query starts with it, so the log isn't read for people who
 * never open it.
 */
import { useMutation, useQuery } from '@tanstack/react-query'
import { formatBytes } from '@tesselwick/shared/format-bytes.ts'
import { useAtomValue } from 'jotai'
import { Download } from 'lucide-react'
import { useMemo, useState } from 'react'
import { osConventions } from '../../../../shared/os-conventions.ts'
import { settingsModalAtom } from '../../../common/modals/settings-modal.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { showInFileManager } from '../../../common/files/trail/show-in-folder.ts'
import { IconButton } from '../../../kit/ui/icon-button.tsx'
import { Button } from '../../../kit/ui/button.tsx'
import { Spinner } from '../../../kit/ui/spinner.tsx'
import { toast } from '../../../kit/ui/toast/index.ts'
import { SettingRow } from '../../../common/settings/settings-section.tsx'
import { toLogLines, type LogLine } from './to-log-lines.ts'

/**
 * Names the row and is also compared with the mark of the link that opened Settings, so both must
 * stay the same.
 */
const ANCHOR = 'app-log'

/** The app's own log, to read or save. It is expanded at once if a link leads to this row. */
export function DiagnosticLog() {
  const target = useAtomValue(settingsModalAtom)
  // Read on the first render only. A later change of the target doesn't expand or collapse the
  // log.
  const [isShown, setShown] = useState(target?.kind === 'row' && target.mark === ANCHOR)
  const { isPending, mutate } = useMutation(
    rpcClient.problems.saveLog.mutationOptions({
      onError: (cause) => toast.error(FAILED, { cause }),
      onSuccess(saved) {
        // A result with any other status shows no toast.
        if (saved.status === 'saved')
          toast.success('Log saved', {
            action: { label: osConventions().showInFileManager, onClick: () => showInFileManager(saved.path) },
          })
        else if (saved.status === 'no-log') toast('There is no log yet')
        else if (saved.status === 'failed') toast.error(FAILED, { description: saved.reason })
      },
    }),
  )
  return (
    <div>
      <SettingRow anchor={ANCHOR} help="What Tesselwick did recently, to help find out what went wrong." title="App log">
        <div className="flex items-center gap-1">
          <DownloadLogButton disabled={isPending} onDownload={() => mutate(undefined)} />
          <Button aria-expanded={isShown} onClick={() => setShown(!isShown)} size="sm" type="button" variant="outline">
            {isShown ? 'Hide' : 'Show'}
          </Button>
        </div>
      </SettingRow>
      {isShown && <LogTail />}
    </div>
  )
}

const FAILED = 'Couldn’t save the log'

const DownloadLogButton = ({ disabled, onDownload }: { disabled: boolean; onDownload: () => void }) => (
  <IconButton disabled={disabled} icon={Download} onClick={onDownload} tooltip="Download log" />
)

/**
 * Classes for the line levels. Plain lines inherit the color of the box.
 */
const LOOKS: Record<LogLine['level'], string | undefined> = { error: 'text-destructive-ink', warn: 'text-warning-ink', plain: undefined }

function LogTail() {
  // Fresh forever while shown, so the text doesn't change under the reader. With `gcTime: 0` the
  // result is dropped after the box is hidden, so showing it again reads the log anew.
  const { data, isError, isPending } = useQuery(rpcClient.problems.logTail.queryOptions({ gcTime: 0, staleTime: Infinity }))
  // Trailing line breaks are cut so that the box doesn't end in blank lines. The hook stands
  // before the early return because React needs the same hooks in each render.
  const lines = useMemo(() => toLogLines(data?.text.trimEnd() ?? ''), [data])
  // Covers three cases: still loading, failed, and an answer without a log.
  if (!data)
    return (
      <p className="px-3.5 pb-3 text-xs text-muted-foreground">
        {isPending ? <Spinner /> : isError ? 'Couldn’t read the log.' : 'There is no log yet.'}
      </p>
    )
  // An empty line gets a space so that it keeps its height. `showEnd` is defined outside the
  // component, so its identity is stable and React calls it when the box mounts, not on each
  // render; otherwise a render would pull the reader back to the end. Indexes can be keys because
  // the lines aren't reordered.
  return (
    <div className="grid gap-1.5 px-3.5 pb-3.5">
      <div
        aria-label="App log"
        className="h-72 overflow-auto rounded-md bg-muted p-3 font-mono text-xs select-text"
        ref={showEnd}
        role="region"
        tabIndex={0}
      >
        {lines.map(({ level, text }, index) => (
          <div className={LOOKS[level]} key={index}>
            <span className="whitespace-pre">{text || ' '}</span>
          </div>
        ))}
      </div>
      {data.truncated && (
        <p className="text-xs text-muted-foreground">This is the end of it. The whole log has {formatBytes(data.totalBytes)}.</p>
      )}
    </div>
  )
}

/** People usually look for the newest lines. */
const showEnd = (box: HTMLElement | null) => box?.scrollTo({ top: box.scrollHeight })
