/*
 * Explains why a folder can't be read and, where the system is what refuses, lets the person
 * choose a folder to grant access. The reason selects both the short line, which also serves below
 * an expanded folder, and the advice. A choice is handed to `onGranted`; this code doesn't read
 * the folder again itself.
 */
import { Lock } from 'lucide-react'
import type { RefusedFolder } from '../../../../../shared/computer-folder-patch.ts'
import { nameOf, relativeHostPath } from '../../../../../shared/host-path.ts'
import { rpcClient } from '../../../../common/base/rpc/client.ts'
import { reasonOf } from '../../../../common/base/rpc/reason-of.ts'
import { Button } from '../../../../kit/ui/button.tsx'
import { toast } from '../../../../kit/ui/toast/index.ts'

type Reason = RefusedFolder['reason']

/** The reason as a single line, for below an expanded folder. */
export function refusalLine(reason: Reason): string {
  // There is no default case, so under strict type checks a new reason fails to compile until it
  // has a line here.
  switch (reason) {
    case 'account':
      return 'You don’t have permission to open this folder'
    case 'app':
      return 'Tesselwick keeps its own data here'
    case 'system':
      return 'Your system doesn’t let Tesselwick open this folder'
  }
}

const ADVICE: Readonly<Record<Reason, string>> = {
  account: 'Ask whoever manages this computer for access.',
  app: 'It’s part of Tesselwick’s own data, so you can’t open it here.',
  system: 'Choose the folder once to give Tesselwick access.',
}

type NotPermittedProps = {
  refused: RefusedFolder
  /** The folder that the person chose, which may be another one. */
  onGranted: (folder: string, isInside: boolean) => void
}

/** Shown instead of a folder that can't be read. Explains why, and offers a way to allow access. */
export function NotPermitted({ onGranted, refused: { path, reason } }: NotPermittedProps) {
  // Doesn't catch errors itself; the button's click handler shows them as a toast.
  async function choose() {
    const chosen = await rpcClient.utils.showFolderPicker.call({ buttonLabel: 'Open', message: `Open “${nameOf(path)}”`, startingAt: path })
    // Without a choice nothing happens. The second argument tells whether `relativeHostPath` finds
    // a way from the chosen folder to the refused one, since the person may have picked an
    // unrelated folder.
    if (chosen) onGranted(chosen.path, relativeHostPath(chosen.path, path) !== undefined)
  }
  return (
    <div className="m-auto grid max-w-80 justify-items-center gap-3 p-6 text-center text-sm text-pretty">
      <span className="grid size-11 place-items-center rounded-xl bg-muted text-muted-foreground">
        <Lock absoluteStrokeWidth size={20} strokeWidth={1.5} />
      </span>
      <div>
        <p className="font-medium">{refusalLine(reason)}</p>
        <p className="mt-1 text-muted-foreground">{ADVICE[reason]}</p>
      </div>
      {reason === 'system' && (
        <Button
          onClick={() =>
            void choose().catch((cause: unknown) =>
              toast.error('Couldn’t choose a folder', { cause, description: reasonOf(cause) || undefined }),
            )
          }
          size="sm"
        >
          Choose folder…
        </Button>
      )}
    </div>
  )
}
