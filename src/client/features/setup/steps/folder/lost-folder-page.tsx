/*
 * Draws the page for a workspace that couldn't be opened, and runs the attempts to get past it.
 * Trying again, opening anyway and switching to another workspace all pass through `go`, which
 * turns the result into the status line. A failed retry also replaces the reason, and with it the
 * title and the explanation. The remaining choices are handed to the parent through callbacks and
 * leave the progress state alone.
 */
import { useQuery } from '@tanstack/react-query'
import type { LostFolder } from '@tesselwick/shared/setup.ts'
import { ChevronRight, Folder, FolderOpen, FolderX, Plus } from 'lucide-react'
import { useState, type ReactNode } from 'react'
import { displayHostPath } from '../../../../../shared/host-path.ts'
import { api } from '../../../../common/base/bridge-api.ts'
import { rpcClient } from '../../../../common/base/rpc/client.ts'
import { Button } from '../../../../kit/ui/button.tsx'
import { Spinner } from '../../../../kit/ui/spinner.tsx'
import { toast } from '../../../../kit/ui/toast/index.ts'
import { SetupFooterRow } from '../../frame/setup-footer.tsx'
import { SetupPage } from '../../setup-page.tsx'
import { LOST_WORDS, lostLine } from './lost-words.ts'

type LostFolderPageProps = {
  lost: LostFolder
  /** Lets the person look for the workspace elsewhere. */
  onChoose: () => void
  /** Shows a folder that may be the workspace. */
  onFound: (path: string) => void
  /** Tries to open the folder again. */
  onOpen: () => Promise<unknown>
  onStartOver: () => void
}

/** Whether an attempt is in progress, or what the last one has shown. */
type Progress = { kind: 'idle' | 'busy' } | { kind: 'told'; words: string }

/** Shown instead of a workspace that couldn't be opened. Says what is wrong, and offers every way to continue. */
export function LostFolderPage({ lost, onChoose, onFound, onOpen, onStartOver }: LostFolderPageProps) {
  const { data, refetch } = useQuery(rpcClient.workspaces.lost.queryOptions())
  // Until the query has answered, these defaults leave out "Open anyway" and the other workspaces,
  // while the fixed choices can already be used.
  const { opensAnyway = false, others = [] } = data ?? {}
  const { data: near } = useQuery(rpcClient.workspaces.nearLost.queryOptions())
  // The prop gives only the first value. After that `tryAgain` sets the reason, because a retry
  // can fail for a different one.
  const [reason, setReason] = useState(lost.reason)
  const [progress, setProgress] = useState<Progress>({ kind: 'idle' })
  const isBusy = progress.kind === 'busy'
  const { title } = LOST_WORDS[reason]

  /** Runs an attempt. It returns a message if the person has to stay on this page, or undefined if it worked. */
  async function go(way: () => Promise<string | undefined>) {
    // The buttons aren't disabled meanwhile, because a disabled button loses the focus.
    if (isBusy) return
    setProgress({ kind: 'busy' })
    // Catching here means that the code below still runs after a failure, so the page can't stay
    // busy. The empty string adds no words, since the toast has already told the person.
    const words = await way().catch((cause: unknown) => {
      toast.error('Tesselwick couldn’t open your folder', { cause })
      return ''
    })
    // Undefined and the empty string both end in `idle`, so a success, a canceled switch and a
    // failure shown in a toast leave no message. Words such as "The folder still isn’t there."
    // stay until the next attempt.
    setProgress(words ? { kind: 'told', words } : { kind: 'idle' })
  }
  // Checks first whether the folder can be reached, and has the parent open it only if it is
  // ready. `anyway` is passed on to that check.
  async function tryAgain(anyway = false) {
    const found = await rpcClient.workspaces.reachLost.call({ anyway })
    if (found.kind === 'ready') {
      // The parent reports a failed placing itself, so there are no words to return here.
      await onOpen()
      return undefined
    }
    // For example, if the reason was `missing` and the folder is now back but `denied`, the title
    // becomes "Couldn’t open your Tesselwick folder" and the status says "Tesselwick still isn’t
    // allowed to."
    setReason(found.reason)
    // What can be opened may have changed along with the reason. This isn't awaited, so the
    // message appears without delay.
    void refetch()
    return LOST_WORDS[found.reason].still
  }

  // The status paragraph is rendered even when it is empty, because screen readers announce
  // changes within an existing live region. Its minimum height keeps the choices below from
  // jumping.
  return (
    <SetupPage
      align="center"
      footer={
        <SetupFooterRow>
          <Button className="-ml-3.5" onClick={() => void rpcClient.appCommands.quit.call()} type="button" variant="ghost">
            Quit
          </Button>
          <Button data-way-on onClick={() => void go(() => tryAgain())} type="button" variant="brand">
            Try again
          </Button>
        </SetupFooterRow>
      }
      hero={
        <span className="grid size-11 place-items-center rounded-xl bg-card text-muted-foreground inset-ring inset-ring-border shadow-md-soft">
          <FolderX size={20} />
        </span>
      }
      subtitle={lostLine({ ...lost, reason })}
      title={title}
    >
      <Place path={lost.path} />
      <p className="mt-2 flex min-h-5 items-center justify-center gap-1.5 text-center text-sm text-soft-foreground" role="status">
        {progress.kind === 'told' && progress.words}
        {isBusy && <Spinner />}
      </p>
      <h2 className="mt-4 mb-1.5 px-4 text-xs font-medium text-muted-foreground">Or continue with</h2>
      <div className="overflow-hidden rounded-2xl bg-card p-1.5 shadow-sm">
        {opensAnyway && (
          <Way
            icon={<Folder />}
            line="Tesselwick writes the damaged file anew. Your chats stay."
            name="Open anyway"
            onPick={() => void go(() => tryAgain(true))}
          />
        )}
        {near && <Way icon={<Folder />} line={`Found at ${shown(near.path)}`} name={near.name} onPick={() => onFound(near.path)} />}
        {others.map(({ id, name, path }) => (
          <Way icon={<Folder />} key={id} line={shown(path)} name={name} onPick={() => void go(() => open(id))} />
        ))}
        <Way icon={<FolderOpen />} name="Another Tesselwick folder…" onPick={onChoose} />
        <Way icon={<Plus />} name="A new Tesselwick folder" onPick={onStartOver} />
      </div>
    </SetupPage>
  )
}

/**
 * For display only. The callbacks and calls get the unchanged path.
 */
const shown = (path: string) => displayHostPath(path, api?.homeDir)

const open = async (id: string) => afterwards((await rpcClient.workspaces.switch.call({ id })).outcome)

/**
 * Translates an outcome into what `go` expects. Only `unsupported` gives words, because then the
 * person has to restart the app.
 */
const afterwards = (outcome: 'relaunching' | 'canceled' | 'unsupported') =>
  ({ relaunching: undefined, canceled: '', unsupported: 'Quit Tesselwick and start it again to open it.' })[outcome]

const Place = ({ path }: { path: string }) => (
  <div className="flex min-w-0 items-center gap-2 self-center rounded-lg bg-muted px-3 py-1.5 text-sm text-soft-foreground">
    <Folder className="shrink-0" size={16} />
    <span className="min-w-0 break-words select-text">{shown(path)}</span>
  </div>
)

type WayProps = { icon: ReactNode; line?: string; name: string; onPick: () => void }

const Way = ({ icon, line, name, onPick }: WayProps) => (
  <button
    className="flex min-h-10 w-full items-center gap-3 rounded-md px-2.5 py-1.5 text-left text-sm hover:bg-accent active:bg-accent [&>svg]:size-4 [&>svg]:shrink-0 [&>svg]:text-muted-foreground"
    onClick={onPick}
    type="button"
  >
    {icon}
    <span className="min-w-0 flex-1">
      <span className="block truncate font-medium">{name}</span>
      {line && <span className="block truncate text-xs text-muted-foreground">{line}</span>}
    </span>
    <ChevronRight />
  </button>
)
