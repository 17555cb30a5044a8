/*
 * Stacks a kept copy over its file, or places it beside the file. On a change of copy, the
 * previous layer stays mounted under the new one, which is invisible while its viewer reports
 * quiet loading. Each layer looks up its version and hands the facts to its viewer through a
 * context.
 */
import { type ReactNode, useMemo, useState } from 'react'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { getComputerFileUrl } from '../../../../shared/app-files.ts'
import { nameOf, nameOfPath } from '../../../../shared/host-path.ts'
import { chatOfGroup } from '../../../../shared/tab-groups.ts'
import { cn } from '../../../kit/tools/cn.ts'
import { FileViewer } from '../viewers/registry/file-viewer.tsx'
import { useGroupTab } from '../../../common/tabs/group-tab.ts'
import { useFileVersions } from './use-file-versions.ts'
import { ShownVersionContext } from './version-shown.ts'
import { lineOf } from './version-words.ts'

type VersionLayersProps = {
  copy: string
  /** The file that the copy belongs to. */
  hostPath: string
  /** Whether the file stays visible beside the copy. */
  isBeside: boolean
}

/** Shows a kept copy in place of its file. The previous content stays visible until the copy has rendered. */
export function VersionLayers({ copy, hostPath, isBeside }: VersionLayersProps) {
  const [{ before, now }, setShown] = useState<{ now: string; before?: string }>({ now: copy })
  // Going from copy A to copy B stores B as `now` and A as `before`. React then renders again at
  // once with the new state, before it renders the children.
  if (now !== copy) setShown({ now: copy, before: now })
  // When A is opened again after B, the state still says that A came before in the first pass.
  // Without the second check, that pass would hold two layers with the same key.
  const layers = before === undefined || before === copy ? [copy] : [before, copy]
  return (
    <div
      className={cn(
        isBeside
          ? 'relative order-first min-h-0 min-w-0 flex-1 border-border @min-xl/file:border-r @max-xl/file:border-b'
          : 'pointer-events-none absolute inset-0',
      )}
    >
      {layers.map((each) => (
        <VersionLayer copy={each} hostPath={hostPath} isUnder={each !== copy} key={each} />
      ))}
    </div>
  )
}

function VersionLayer({ copy, hostPath, isUnder }: { copy: string; hostPath: string; isUnder: boolean }) {
  const chatId = chatOfGroup(useGroupTab()?.group ?? '')
  // The viewer gets the file's name, although the content comes from the copy.
  const view = (
    <FileViewer className="flex-1" file={{ filename: nameOf(hostPath), hostPath: copy, url: getComputerFileUrl({ hostPath: copy }) }} />
  )
  return (
    <div
      className="pointer-events-auto absolute inset-0 flex bg-background has-[[data-file-loading=quiet]]:invisible"
      inert={isUnder}
      {...(isUnder ? { 'data-version-under': '' } : { 'data-version-over': '' })}
    >
      {chatId ? (
        <ShownVersion chatId={chatId} copy={copy}>
          {view}
        </ShownVersion>
      ) : (
        view
      )}
    </div>
  )
}

/** Tells the views inside it which version they show. */
function ShownVersion({ chatId, children, copy }: { chatId: ChatId; children: ReactNode; copy: string }) {
  const { data } = useFileVersions(chatId, copy)
  const { file, viewing } = data ?? {}
  // The memo keeps the same object until the file or version changes, so that other renders don't
  // update all readers of the context.
  const facts = useMemo(
    () => file && viewing && { line: lineOf(viewing), name: nameOfPath(file), number: viewing.number, size: viewing.size },
    [file, viewing],
  )
  return <ShownVersionContext value={facts || undefined}>{children}</ShownVersionContext>
}
