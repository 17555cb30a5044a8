import { MutationCache, QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { useState, type ReactNode } from 'react'
import { HostPathsContext } from '../../../common/files/use-host-paths.ts'
import { TranscriptServicesContext, type TranscriptServices } from '../../../common/chats/contexts.ts'
import { ErrorServicesContext, type ErrorServices } from '../../../features/chat/transcript/errors/error-services.ts'
import { ChatName } from '../../../features/chat/transcript/notes/chat-name.tsx'
import { ProjectName } from '../../../features/chat/transcript/notes/project-name.tsx'
import { RecordedStepRead } from '../../../features/chat/transcript/records-context.ts'
import { TurnPiecesContext, type TurnPieces } from '../../../features/chat/transcript/turn/turn-pieces.ts'
import { SentViewChips } from '../../../features/chat/transcript/user-message/sent-view-chips.tsx'
import { WorkCards } from '../../../features/chat/transcript/work-cards/work-cards.tsx'
import { DebugPagePicture } from './debug-page-picture.tsx'

/** Components inside can read data, but can't change the workspace or the rest of the window. */
const readOnlyClient = () =>
  new QueryClient({
    defaultOptions: { queries: { refetchOnWindowFocus: false, retry: false } },
    mutationCache: new MutationCache({
      onMutate() {
        throw new Error('A chat that is played back changes nothing')
      },
    }),
  })

const PIECES: TurnPieces = { ChatName, PagePicture: DebugPagePicture, ProjectName, SentChips: SentViewChips, WorkCards }
const SERVICES: TranscriptServices = { StepRead: RecordedStepRead }
const NO_WAYS_OUT: ErrorServices = {}

/** Gives the files of a scripted chat a path, because some wouldn't be drawn without one. The files don't exist. */
const writtenPaths = ({ filePaths }: { filePaths: string[] }) =>
  Promise.resolve(Object.fromEntries(filePaths.map((path) => [path, `/home/maren/Choir/${path}`])))

/** Lets the components of a transcript read what they need, without changing anything. */
export function ReplaySurroundings({ children, isReal }: { children: ReactNode; isReal: boolean }) {
  const [client] = useState(readOnlyClient)
  const replay = (
    <ErrorServicesContext value={NO_WAYS_OUT}>
      <TurnPiecesContext value={PIECES}>
        <TranscriptServicesContext value={SERVICES}>{children}</TranscriptServicesContext>
      </TurnPiecesContext>
    </ErrorServicesContext>
  )
  return (
    <QueryClientProvider client={client}>
      {isReal ? replay : <HostPathsContext value={writtenPaths}>{replay}</HostPathsContext>}
    </QueryClientProvider>
  )
}
