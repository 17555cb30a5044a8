/*
 * Mounts the two project dialogs and ties each to a window-wide atom: setting the atom opens the
 * dialog, and closing sets it back to null. A project that the second dialog has made is passed on
 * together with the request that opened it, which decides whether a draft or a chat is put into it
 * or the project itself is opened.
 */
import { useQueryClient } from '@tanstack/react-query'
import { useAtom, useSetAtom } from 'jotai'
import { applyDraftOpsAtom } from '../../../common/base/drafts.ts'
import { captureException } from '../../../common/base/capture.ts'
import { setChatProject } from './state/project-actions.ts'
import type { ListedProject } from './state/projects-query.ts'
import { NewProjectDialog } from './new-project-dialog.tsx'
import { useLeaveGoneProject, useProjectPlaces } from './open-project.ts'
import { ProjectDetailsModal } from './project-details.tsx'
import { newProjectModalAtom, projectDetailsModalAtom, type NewProjectAsked } from './project-modals.ts'
import { useRefusedInstructions } from './use-refused-instructions.ts'

/** The dialogs about projects, which can be opened from anywhere in the window. */
export function ProjectModals() {
  const client = useQueryClient()
  const [details, setDetails] = useAtom(projectDetailsModalAtom)
  const [asked, setAsked] = useAtom(newProjectModalAtom)
  const applyDraftOps = useSetAtom(applyDraftOpsAtom)
  const { openProject } = useProjectPlaces()
  useLeaveGoneProject()
  useRefusedInstructions()

  function file(project: ListedProject, { chat, draft }: NewProjectAsked) {
    // The draft wins if a request names both a draft and a chat. Only undefined counts as no
    // draft.
    if (draft !== undefined) {
      const set = { projectId: project.id, projectSource: 'chosen' as const }
      applyDraftOps([{ type: 'update', id: draft, set }]).catch(captureException)
    } else if (chat) void setChatProject(client, chat, project.id)
    else openProject(project.id)
  }
  return (
    <>
      <ProjectDetailsModal onClose={() => setDetails(null)} projectId={details?.projectId} />
      <NewProjectDialog asked={asked} onClose={() => setAsked(null)} onMade={file} />
    </>
  )
}
