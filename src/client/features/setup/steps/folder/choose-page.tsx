/*
 * Draws the page where the workspace's folder is chosen, and keeps no state of its own. The
 * controls passed in supply all it shows: the picked folder or else the suggestion, a note about
 * it, and up to two questions in dialogs. Clicks go back through the same controls, which check a
 * folder, change the flow and hand down new values. Continuing may raise a question instead of
 * moving on.
 */
import { FolderX, Lock } from 'lucide-react'
import type { ReactNode } from 'react'
import { AlertDialog, AlertDialogContent } from '../../../../kit/ui/alert-dialog.tsx'
import { refusalNote } from '../../destination/destination-words.ts'
import { FolderLocation, FolderNote } from '../../destination/folder-location.tsx'
import { MakeQuestion } from '../../destination/make-question.tsx'
import { OriginQuestion } from '../../destination/origin-question.tsx'
import type { FolderFlowNote } from '../../folder-flow.ts'
import { QuietLink } from '../../frame/quiet-link.tsx'
import { SetupFooter } from '../../frame/setup-footer.tsx'
import { PackedFolder } from '../../pieces/packed-folder.tsx'
import { SetupPage } from '../../setup-page.tsx'
import type { FolderFlowControls } from './use-folder-flow.ts'

/**
 * Looked up by `flow.note`. Because this is a full Record, a new kind of note doesn't compile
 * until it has a title and a line here. The icon may be left out.
 */
const NOTES: Record<FolderFlowNote, { icon?: ReactNode; line: string; title: string }> = {
  unfinished: {
    line: 'Start Tesselwick again and let it finish, then choose the folder once more.',
    title: 'Your files are still being brought up to date',
  },
  denied: { icon: <Lock />, line: 'Nothing can be saved in Documents, so it goes into your home folder.', title: 'Documents is locked' },
  noDocuments: { icon: <FolderX />, line: 'So it goes into your home folder.', title: 'There’s no Documents folder here' },
}

type ChoosePageProps = {
  controls: FolderFlowControls
  hasChats: boolean
  /**
   * Undefined if the step has no earlier page to return to.
   */
  onBack?: () => void
}

/** Lets the person choose the folder for their work. */
export function ChoosePage({ controls, hasChats, onBack }: ChoosePageProps) {
  const { answerOrigin, answerQuestion, flow, goOn, isBusy, offered, originQuestion, pickFolder, question, suggestion } = controls
  // A picked folder wins over the suggestion. Both are undefined until the suggestion has been
  // checked, so the path below falls back to the offered one meanwhile.
  const shown = flow.picked ?? suggestion
  const opens = shown?.verdict.kind === 'workspace'
  // The flow's note goes first because it can explain a folder that is no longer shown: if
  // Documents is missing, the flow gets `noDocuments` together with a folder in the home folder,
  // whose own verdict says nothing about Documents.
  const note = flow.note ? NOTES[flow.note] : shown && refusalNote(shown)
  // Each dialog is open exactly while its question is set. Dismissing one calls the answer
  // function without an argument, which clears the question and chooses nothing. For the origin
  // question, `false` is a real answer and differs from that.
  return (
    <SetupPage
      align="center"
      footer={<SetupFooter label={opens ? 'Open folder' : 'Continue'} onBack={onBack} onContinue={goOn} pending={isBusy} />}
      hero={<PackedFolder />}
      subtitle={
        hasChats
          ? 'Your chats and what you made with Tesselwick move in here, as normal files that open anywhere.'
          : 'Your chats and what you make with Tesselwick go in here, as normal files that open anywhere.'
      }
      title={opens ? 'Your Tesselwick folder' : 'A folder for your work'}
    >
      <FolderLocation
        destination={shown}
        dim={shown?.verdict.kind === 'refused'}
        onChange={() => pickFolder({ lost: false, opens: false })}
        path={shown?.path ?? offered?.inDocuments}
      >
        {note && <FolderNote {...note} />}
      </FolderLocation>
      <QuietLink label="I already have a Tesselwick folder" onClick={() => pickFolder({ lost: false, opens: true })} />
      <AlertDialog onOpenChange={(isOpen) => isOpen || answerQuestion()} open={question !== undefined}>
        <AlertDialogContent>
          {question && (
            <MakeQuestion
              itself={question.itself}
              onMake={() => answerQuestion(question.folder)}
              onUseItself={() => answerQuestion(question.itself)}
            />
          )}
        </AlertDialogContent>
      </AlertDialog>
      <AlertDialog onOpenChange={(isOpen) => isOpen || answerOrigin()} open={originQuestion !== undefined}>
        <AlertDialogContent>{originQuestion && <OriginQuestion name={originQuestion.name} onAnswer={answerOrigin} />}</AlertDialogContent>
      </AlertDialog>
    </SetupPage>
  )
}
