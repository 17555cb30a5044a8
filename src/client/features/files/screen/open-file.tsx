import { useAtomValue } from 'jotai'
import { useEffect, useEffectEvent, useRef } from 'react'
import { nameOf } from '../../../../shared/host-path.ts'
import { VersionLayers } from '../../documents/versions/index.ts'
import { versionBesideAtom } from '../../documents/versions/beside-atom.ts'
import { FileViewer } from '../../documents/viewers/registry/file-viewer.tsx'
import { ReadOnlyNote } from '../../documents/viewers/states/editor-notes.tsx'
import { RefusedFile } from '../../documents/viewers/states/refused-file.tsx'
import { AskTray } from '../../chat/comments/comment-tray.tsx'
import { useTitlesReadAgain } from '../../../common/tabs/file-tab-titles.ts'
import { noteOpened } from '../../../common/files/open/note-opened.ts'
import { useWatchedFileGone, useWatchedFileTrouble, useWatchedFileUrl } from '../../../common/files/use-watched-file-url.ts'
import { openTextOf } from '../../../common/files/live/file-writer.ts'
import { keyOfOpenFile } from '../../../common/files/live/moved-files.ts'
import { whenWindowSeen } from '../../../common/base/window-seen.ts'
import { whenDrawn } from '../../../kit/ui/late.tsx'
import { FilePage } from '../../browser/hosted-page/file-page.tsx'
import { FilePageMenu } from '../../browser/hosted-page/file-page-menu.tsx'
import { isPageFile, type HostedStep } from '../../browser/hosted-page/hosted-pages.ts'
import { EditFilePageControl, useIsFilePageEdited } from '../../browser/page-editor/edit-page-control.tsx'
import { OnlyHereNote } from './only-here-note.tsx'
import { useFileAnswer, type FileRefusal } from '../../documents/viewers/states/file-answer.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { reasonOf } from '../../../common/base/rpc/reason-of.ts'
import { Button } from '../../../kit/ui/button.tsx'
import { toast } from '../../../kit/ui/toast/index.ts'

const SetAsideNote = whenDrawn(async () => (await import('../../documents/set-aside/set-aside-note.tsx')).SetAsideNote)
const LeftFile = whenDrawn(async () => (await import('../../documents/code-editor/left-text.tsx')).LeftFile)

type OpenFileProps = {
  hostPath: string
  /** An earlier version of the file, which is shown in its place. */
  version?: string
  onInfo: () => void
  /** Whether to show the file's source text instead of its rendered content. */
  isSource: boolean
  onSourceChange: (isShown: boolean) => void
  putAway: () => void
  /** Called for as long as the file no longer exists, with the time at which it was first seen here, if it was. */
  onGone: (since: number | undefined) => void
  /** Called when the text was saved as another file. */
  onSavedElsewhere: (hostPath: string) => void
  /** Handles navigation from an HTML file's page to something else. */
  onPageStep: (step: HostedStep) => void
  /** The element for the file's actions. */
  actionsInto?: HTMLElement | null
}

/** How often to look where a file went that is gone. */
const LOOK_AGAIN_MS = 3000

/** The file that is open in a Files tab. */
export function OpenFile(props: OpenFileProps) {
  const { actionsInto, hostPath, isSource, onInfo, onPageStep, onSourceChange, putAway, version } = props
  const url = useWatchedFileUrl(hostPath)
  useTitlesReadAgain(url)
  const isGone = useWatchedFileGone(hostPath)
  const trouble = useWatchedFileTrouble(hostPath)
  const tellGone = useEffectEvent(props.onGone)
  const seen = useRef<{ hostPath: string; since: number }>(undefined)
  useEffect(() => {
    const known = seen.current?.hostPath === hostPath ? seen.current : undefined
    if (isGone === false) seen.current = known ?? { hostPath, since: Date.now() }
    if (!isGone) return undefined
    const tell = () => tellGone(known?.since)
    tell()
    // A sync service may only bring it under its new name later.
    const telling = setInterval(tell, LOOK_AGAIN_MS)
    return () => clearInterval(telling)
  }, [hostPath, isGone])
  const refusal = useOpenFileCheck(version ?? hostPath, putAway)
  const isPageEdited = useIsFilePageEdited() && !isSource
  const isPage = isPageFile(hostPath) && !isSource
  const isUnder = version !== undefined
  const isBeside = useAtomValue(versionBesideAtom) && isUnder
  useNoteOpened(refusal ? undefined : hostPath)
  if (refusal) return <RefusedFile name={nameOf(hostPath)} reason={refusal} />
  return (
    <div className="@container/file relative flex size-full min-w-0">
      <div className="flex min-w-0 flex-1 @max-xl/file:flex-col">
        {url && (
          <div className="flex min-h-0 min-w-0 flex-1 flex-col" inert={isUnder && !isBeside}>
            {isBeside && <p className="flex-none border-b border-border px-3 py-1 text-xs text-muted-foreground">As it is now</p>}
            {/* The file's text stays on screen below this note, because it may be the only copy left. */}
            <div role="status">
              {(isGone || trouble) && (
                <ReadOnlyNote>
                  <span className="flex flex-wrap items-center gap-2">
                    {trouble
                      ? `“${nameOf(hostPath)}” can’t be read right now: ${trouble}.`
                      : `“${nameOf(hostPath)}” isn’t there. It may have been moved, renamed or deleted.`}
                    {openTextOf(hostPath) !== undefined && <SaveElsewhere hostPath={hostPath} onSaved={props.onSavedElsewhere} />}
                  </span>
                </ReadOnlyNote>
              )}
            </div>
            {isGone && <LeftFile hostPath={hostPath} />}
            {!isGone && <OnlyHereNote hostPath={hostPath} />}
            <SetAsideNote changed={url} hostPath={hostPath} key={`set aside of ${hostPath}`} />
            <div className="relative flex min-h-0 flex-1 flex-col">
              <FileViewer
                editable
                actionsInto={isUnder ? null : actionsInto}
                actionsLead={isPage && <EditFilePageControl hostPath={hostPath} />}
                className="flex-1"
                file={{ filename: nameOf(hostPath), hostPath, url }}
                key={keyOfOpenFile(hostPath)}
                onInfo={onInfo}
                page={{ menu: <FilePageMenu /> }}
                onShowSource={() => onSourceChange(true)}
                {...(isSource && { onLeaveSource: () => onSourceChange(false) })}
              />
              {/* Stays mounted from one file to the next, so that it keeps the focus. */}
              {isPage && <FilePage hostPath={hostPath} isCovered={isUnder && !isBeside} onStep={onPageStep} />}
            </div>
            {!isPageEdited && <AskTray hostPath={hostPath} />}
          </div>
        )}
        {isUnder && <VersionLayers copy={version} hostPath={hostPath} isBeside={isBeside} />}
      </div>
    </div>
  )
}

/** Saves the text on screen as a new file, in a folder that the person chooses. */
function SaveElsewhere({ hostPath, onSaved }: { hostPath: string; onSaved: (hostPath: string) => void }) {
  const name = nameOf(hostPath)
  const save = async () => {
    try {
      const chosen = await rpcClient.utils.showFolderPicker.call({ buttonLabel: 'Save here', message: `Where should “${name}” be saved?` })
      const text = openTextOf(hostPath)
      if (!chosen || text === undefined) return
      const content = new TextEncoder().encode(text).toBase64()
      onSaved((await rpcClient.files.addFile.call({ content, folder: chosen.path, name })).path)
    } catch (cause) {
      toast.error(`Couldn’t save “${name}”`, { cause, description: reasonOf(cause) ?? 'Try another folder.' })
    }
  }
  return (
    <Button className="-my-1" onClick={() => void save()} size="xs" type="button" variant="outline">
      Save elsewhere…
    </Button>
  )
}

/** A file that is shown more briefly doesn't count as opened, since the person is only passing it. */
const OPENED_AFTER_MS = 1000

function useNoteOpened(hostPath: string | undefined): void {
  useEffect(() => {
    if (hostPath === undefined) return undefined
    let rested: ReturnType<typeof setTimeout> | undefined
    // Nobody sees the file yet if the window was restored behind others.
    const stopWaiting = whenWindowSeen(() => {
      rested = setTimeout(() => noteOpened(hostPath, 'files'), OPENED_AFTER_MS)
    })
    return () => {
      stopWaiting()
      clearTimeout(rested)
    }
  }, [hostPath])
}

/** Returns why an open file can't be read, if so. If the person must not open the file here at all, tells them and closes it. */
function useOpenFileCheck(hostPath: string, putAway: () => void): FileRefusal | undefined {
  const answer = useFileAnswer(hostPath)
  const isPrivate = answer?.kind === 'private'
  const tellPrivate = useEffectEvent(() => {
    toast(`Tesselwick keeps “${nameOf(hostPath)}” private`, {
      description: 'It’s part of Tesselwick’s own data, so you can’t open it here.',
    })
    putAway()
  })
  useEffect(() => {
    if (isPrivate) tellPrivate()
  }, [isPrivate, hostPath])
  return answer?.kind === 'refused' ? answer.reason : undefined
}
