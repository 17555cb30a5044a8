/*
 * Shows the current workspace folder with buttons to open another one or move it, and asks the
 * questions that come before a restart. `useFolderChange` holds the state: a button starts a flow,
 * and the `change` it arrives at decides whether the row shows its buttons or the restart notice
 * and which question the dialog asks. The answers go back to the hook, which moves on to the next
 * question, to the restart or to rest.
 */
import { useQuery } from '@tanstack/react-query'
import { useDeferredModalState } from '../../../kit/hooks/use-deferred-modal-state.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { DestinationRow } from '../../setup/destination/destination-row.tsx'
import { MakeQuestion, useFolderName } from '../../setup/destination/make-question.tsx'
import { OriginQuestion } from '../../setup/destination/origin-question.tsx'
import { AlertDialog, AlertDialogBody, AlertDialogContent } from '../../../kit/ui/alert-dialog.tsx'
import { ConfirmQuestion } from '../../../kit/ui/confirm-dialog.tsx'
import { Button } from '../../../kit/ui/button.tsx'
import { Spinner } from '../../../kit/ui/spinner.tsx'
import { SettingRow, SettingsRows } from '../../../common/settings/settings-section.tsx'
import { RevealPath } from './reveal-path.tsx'
import { useFolderChange, type FolderChange } from './use-folder-change.ts'

/** The folder of the current workspace, with buttons to move it or open another one. */
export function TesselwickFolder() {
  // Undefined until the query has data. Meanwhile the row shows no path, and the move question
  // would use the text for a folder that is moved whole.
  const folder = useQuery(rpcClient.workspaces.folder.queryOptions()).data
  // Turns a null path into undefined, the form in which the hook and the dialog take a missing
  // folder.
  const current = folder?.path ?? undefined
  const changes = useFolderChange({ current, suggested: folder?.suggested })
  const { change } = changes
  return (
    <SettingsRows>
      <SettingRow
        anchor="tesselwick-folder"
        className="flex-wrap"
        help={current && <RevealPath className="mt-0.5" hideIcon path={current} />}
      >
        {change.kind === 'restarting' ? (
          <span className="flex h-8 items-center gap-2 text-muted-foreground" role="status">
            <Spinner delay={0} />
            Restarting…
          </span>
        ) : (
          <span className="flex gap-2">
            <Button onClick={() => void changes.pickToOpen()} size="sm" type="button" variant="outline">
              Open another…
            </Button>
            <Button onClick={() => void changes.pickToMove()} size="sm" type="button" variant="outline">
              Move…
            </Button>
          </span>
        )}
      </SettingRow>
      <FolderQuestion {...changes} current={current} isMovedWhole={folder?.isMovedWhole ?? true} />
    </SettingsRows>
  )
}

/**
 * These two states have no question. Because `restarting` is one of them, the dialog closes as
 * soon as the person confirms and the notice in the row takes over.
 */
const isAsked = (change: FolderChange) => change.kind !== 'rest' && change.kind !== 'restarting'

/**
 * Takes all that the hook returns, so the dialog works on the same state as the row; a second call
 * of the hook here would have a separate `change`.
 */
type FolderQuestionProps = ReturnType<typeof useFolderChange> & { current: string | undefined; isMovedWhole: boolean }

/**
 * The `open` question builds its own destination with a `workspace` verdict, which makes
 * `DestinationRow` fetch the number of chats at that path.
 */
function FolderQuestion({ askToOpen, change, current = '', dismiss, isMovedWhole, move, moveTo, open }: FolderQuestionProps) {
  // Needed for the move text when parts stay behind: it names the old folder, as in “Everything
  // else stays in “Home””.
  const name = useFolderName(current)
  // The body below reads `content` and not `change`, because `change` has already left the
  // question when the dialog begins to close.
  const { content, onExitComplete } = useDeferredModalState(isAsked(change) ? change : undefined)
  // One dialog serves all the questions. Going from `make` to `move`, or from `origin` to `open`,
  // keeps `open` true, so just the content changes. Closing it in any other way than by an answer
  // ends in `dismiss`.
  return (
    <AlertDialog onOpenChange={(isOpen) => !isOpen && dismiss()} open={isAsked(change)}>
      <AlertDialogContent maxWidth="30rem" onExitComplete={onExitComplete}>
        {content?.kind === 'make' && (
          <MakeQuestion itself={content.itself} onMake={() => moveTo(content.folder)} onUseItself={() => moveTo(content.itself)} />
        )}
        {content?.kind === 'move' && (
          <RestartQuestion
            action="Move and restart"
            line={
              isMovedWhole
                ? 'Your chats, files and projects go there. Tesselwick restarts to move them.'
                : `Your chats go there, with copies of your memories, skills and project instructions. Everything else stays in ${name}, and agents ask before they use it. Tesselwick restarts to move the chats.`
            }
            onGo={() => void move(content.destination)}
            title="Move your Tesselwick folder here?"
          >
            <DestinationRow destination={content.destination} path={content.destination.path} />
          </RestartQuestion>
        )}
        {content?.kind === 'origin' && <OriginQuestion name={content.name} onAnswer={(isMoved) => askToOpen(content.path, isMoved)} />}
        {content?.kind === 'open' && (
          <RestartQuestion
            action="Open and restart"
            line="Tesselwick restarts with the chats in that folder. The folder you use now stays where it is."
            onGo={() => void open(content)}
            title="Open this Tesselwick folder?"
          >
            <DestinationRow
              destination={{ contents: 'files', path: content.path, verdict: { kind: 'workspace', name: '' } }}
              path={content.path}
            />
          </RestartQuestion>
        )}
      </AlertDialogContent>
    </AlertDialog>
  )
}

type RestartQuestionProps = { action: string; children: React.ReactNode; line: string; onGo: () => void; title: string }

/**
 * Shared by the two questions whose confirmation restarts the app. With the focus on Cancel, an
 * Enter pressed by reflex restarts nothing.
 */
const RestartQuestion = ({ action, children, line, onGo, title }: RestartQuestionProps) => (
  <ConfirmQuestion
    action={action}
    // This dialog can replace another one that had the focus, so it must take the focus itself.
    cancel={{ autoFocus: true }}
    description={line}
    onConfirm={onGo}
    title={title}
    variant="brand"
  >
    <AlertDialogBody>
      <div className="rounded-xl border border-border p-3">{children}</div>
    </AlertDialogBody>
  </ConfirmQuestion>
)
