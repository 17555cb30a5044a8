import { useAtomValue, useStore } from 'jotai'
import { useEffect, type ReactNode } from 'react'
import type { Draft } from '../../../../shared/drafts.ts'
import { applyDraftOpsAtom } from '../../../common/base/drafts.ts'
import { captureException } from '../../../common/base/capture.ts'
import { inUse, useProject, useProjects } from './state/projects-query.ts'
import { useIsFloating } from '../../../common/tabs/floating.ts'
import { newChatBoxesAtom } from '../new-chat/boxes.ts'
import { ProjectPill } from './mark/project-mark.tsx'
import { pickNewChatProject } from './new-chat-project.ts'
import { askForNewProject } from './project-modals.ts'
import { AddProjectChip, ProjectPicker } from './project-picker.tsx'
import { ProjectRoom } from './project-room.tsx'
import { projectNamedIn } from './suggested-project.ts'

type DraftProjectProps = { draft?: Draft; tabId: string }

/** The project for the new chat in a tab, and what is needed to change it. */
function useDraftProject({ draft, tabId }: DraftProjectProps) {
  const store = useStore()
  const picked = useAtomValue(newChatBoxesAtom)[tabId]?.projectId
  const isSuggested = draft?.projectSource === 'suggested'
  const kept = useProject(draft ? draft.projectId : picked)
  // If the chosen project was retired, the chat gets none.
  const project = kept?.retired ? undefined : kept
  const choose = (id: string | undefined) => {
    pickNewChatProject(store, { projectId: id, tabId })
    if (!draft) return
    const set = { ...(id !== undefined && { projectId: id }), projectSource: 'chosen' as const }
    store
      .set(applyDraftOpsAtom, [{ type: 'update', id: draft.id, set, ...(id === undefined && { unset: ['projectId' as const] }) }])
      .catch(captureException)
  }
  const choosing = (trigger: ReactNode) => (
    <ProjectPicker
      chosen={new Set(project && !isSuggested ? [project.id] : [])}
      onNew={(name) => askForNewProject({ ...(draft && { draft: draft.id }), name })}
      onToggle={(id) => choose(id === project?.id && !isSuggested ? undefined : id)}
    >
      {trigger}
    </ProjectPicker>
  )
  return { choosing, isSuggested, project }
}

/** Shown above the box of a new chat: the chosen project, or the greeting. */
export function NewChatHead({ children, ...of }: DraftProjectProps & { children: ReactNode }) {
  const { choosing, isSuggested, project } = useDraftProject(of)
  return project && !isSuggested ? <ProjectRoom choosing={choosing} project={project} /> : children
}

/**
 * Shown below the box while no project is chosen: a suggested project, and a way to choose one. In a small window it is always shown here.
 */
export function DraftProject({ draft, tabId }: DraftProjectProps) {
  const { choosing, isSuggested, project } = useDraftProject({ draft, tabId })
  const isFloating = useIsFloating()
  return (
    <>
      {draft && <ProjectSuggestion draft={draft} />}
      {(!project || isSuggested || isFloating) && (
        <div className="mx-auto flex w-[min(var(--transcript-column)+26px,100%-24px)] px-[13px] pt-2.5">
          {choosing(
            project ? (
              <button aria-label={`Project: ${project.name}`} className="flex rounded-full hover:opacity-85" type="button">
                <ProjectPill project={project} quiet={isSuggested} />
              </button>
            ) : (
              <AddProjectChip />
            ),
          )}
        </div>
      )}
    </>
  )
}

/** Assigns a draft to the project whose name appears in its text, until the person chooses one. */
function ProjectSuggestion({ draft: { id, projectId, projectSource, words } }: { draft: Draft }) {
  const { set } = useStore()
  const projects = useProjects()
  const wanted = projectSource === 'chosen' ? projectId : projectNamedIn(words, inUse(projects))?.id
  useEffect(() => {
    if (projectSource === 'chosen' || wanted === projectId) return
    const change =
      wanted === undefined
        ? { set: {}, unset: ['projectId' as const, 'projectSource' as const] }
        : { set: { projectId: wanted, projectSource: 'suggested' as const } }
    set(applyDraftOpsAtom, [{ type: 'update', id, ...change }]).catch(captureException)
  }, [id, projectId, projectSource, set, wanted])
  return null
}
