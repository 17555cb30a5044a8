import type { Destination } from '../../../../main/app/workspaces/folder-checks/move-checks.ts'

export type { Destination }
type Verdict = Destination['verdict']
export type RefusalReason = Extract<Verdict, { kind: 'refused' }>['reason']

/** What happens if the person continues with a folder. */
export type DestinationStep =
  | { type: 'move'; create: boolean }
  /** `isMoved` means that the person says that they moved a known workspace there. Otherwise it is a copy. */
  | { type: 'open'; isMoved?: boolean }
  | { type: 'other-workspace' }
  | { type: 'refused'; reason: RefusalReason }

/** `opens` allows opening an existing Tesselwick folder instead of the current one. */
export function destinationStep({ contents, verdict }: Destination, opens: boolean): DestinationStep {
  switch (verdict.kind) {
    case 'movable':
      return { type: 'move', create: contents === 'new' }
    case 'refused':
      return { type: 'refused', reason: verdict.reason }
    case 'workspace':
      return { type: opens ? 'open' : 'other-workspace' }
  }
}

/** The note below the folder on the Location card. */
export type FolderFlowNote = 'unfinished' | 'denied' | 'noDocuments'

export type FolderFlow = {
  page: { kind: 'welcome' | 'choose' } | { kind: 'moving'; how: 'move' | 'open' }
  /** The folder that the person chose, or the suggestion that they have seen. */
  picked: Destination | null
  note: FolderFlowNote | null
  /** How the person left the page of a folder that was lost: they found it elsewhere, or start over. */
  lostPast: 'found' | 'new' | null
  /** Whether the app has tried to open the lost folder. */
  triedOpen: boolean
}

export const initialFolderFlow = (isFirst: boolean): FolderFlow => ({
  page: { kind: isFirst ? 'welcome' : 'choose' },
  picked: null,
  note: null,
  lostPast: null,
  triedOpen: false,
})

export type FolderFlowEvent =
  | { type: 'start' | 'backToWelcome' | 'moveEnded' | 'startOver' | 'backToLost' | 'openedLost' }
  | { type: 'picked'; destination: Destination; lost: boolean }
  | { type: 'suggestionSeen'; destination: Destination }
  | { type: 'fellBack'; note: FolderFlowNote; picked: Destination }
  | { type: 'noted'; note: FolderFlowNote | null }
  | { type: 'moving'; how: 'move' | 'open' }

export function folderFlowStep(flow: FolderFlow, event: FolderFlowEvent): FolderFlow {
  switch (event.type) {
    case 'start':
      return { ...flow, page: { kind: 'choose' } }
    case 'backToWelcome':
      return { ...flow, page: { kind: 'welcome' } }
    case 'picked':
      return { ...flow, picked: event.destination, note: null, lostPast: flow.lostPast ?? (event.lost ? 'found' : null) }
    case 'suggestionSeen':
      return { ...flow, picked: event.destination }
    case 'fellBack':
      return { ...flow, note: event.note, picked: event.picked }
    case 'noted':
      return { ...flow, note: event.note }
    case 'moving':
      return { ...flow, page: { kind: 'moving', how: event.how } }
    case 'moveEnded':
      return flow.page.kind === 'moving' ? { ...flow, page: { kind: 'choose' } } : flow
    case 'startOver':
      return { ...flow, lostPast: 'new' }
    case 'backToLost':
      return { ...flow, lostPast: null, note: null, picked: null }
    case 'openedLost':
      return { ...flow, triedOpen: true }
  }
}
