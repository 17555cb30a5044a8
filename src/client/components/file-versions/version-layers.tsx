/*
 * Draws a kept copy with the file viewer, over its file or beside it, and keeps the copy shown
 * before it underneath. The outer component remembers the last two copies, and each gets a layer
 * that loads by itself.
 */
import { useState } from 'react'
import { getComputerFileUrl } from '../../../shared/app-files.ts'
import { nameOf } from '../../../shared/host-path.ts'
import { chatOfGroup } from '../../../shared/tab-groups.ts'
import { cn } from '../../lib/cn.ts'
import { FileViewer } from '../document-viewers/registry/file-viewer.tsx'
import { useGroupTab } from '../window/tab-content/group-tab.ts'
import { ShownVersion } from './shown-version.tsx'

type VersionLayersProps = {
  copy: string
  /** The file of which it is a copy. */
  hostPath: string
  /** The file stays in sight beside it. */
  isBeside: boolean
}

/** A kept copy in the place of its file. What was there before stays in sight until the copy is drawn. */
export function VersionLayers({ copy, hostPath, isBeside }: VersionLayersProps) {
  const [{ before, now }, setShown] = useState<{ now: string; before?: string }>({ now: copy })
  // Setting state while rendering makes React render again before it draws the children. Going
  // from copy a to b gives `now` b and `before` a, so the layers are a, then b on top.
  if (now !== copy) setShown({ now: copy, before: now })
  // On the way back from b to a, the pass that notices the change still has a as `before`; the
  // check keeps two layers from sharing one key.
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
  // The name comes from the file and the content from the copy.
  const view = (
    <FileViewer className="flex-1" file={{ filename: nameOf(hostPath), hostPath: copy, url: getComputerFileUrl({ hostPath: copy }) }} />
  )
  // A layer that is quietly loading is invisible, so the one beneath shows through.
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
