/*
 * Wraps a transcript in the contexts from which its rows take their parts, data and actions for a
 * live chat. Values from an outer provider are merged with the live ones, and the order of the
 * merge decides which wins. Each context value is memoized, so that a redraw of the parent alone
 * doesn't redraw every row that reads it. Commands of the chat are read once here and feed both
 * the commands context and the list of running processes.
 */
import { useContext, useMemo, type ReactNode } from 'react'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { SkillListContext } from '../skills/use-skills-by-name.ts'
import { taskHref } from '../../../../shared/screen-routes.ts'
import { openSettings } from '../../../common/modals/settings-modal.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { late } from '../../../kit/ui/late.tsx'
import { SentSkill } from '../tool-cards/screen-link.tsx'
import { toast } from '../../../kit/ui/toast/index.ts'
import { WindowContext } from '../../../common/tabs/context.ts'
import { useChatCommands } from '../transcript/chat-commands-query.ts'
import { ChatCommandsContext, TranscriptSurfaceContext, type ChatCommand } from '../transcript/chat-commands.ts'
import { TranscriptServicesContext, useTranscriptServices, type ConversationSends } from '../../../common/chats/contexts.ts'
import { LiveStepRead } from '../transcript/feed-query-hooks.tsx'
import { ChatName } from '../transcript/notes/chat-name.tsx'
import { ProjectName } from '../transcript/notes/project-name.tsx'
import { stopServices } from '../transcript/stop-services.ts'
import { LiveTaskRead } from '../transcript/task-facts-query.tsx'
import { ShownTaskContext, TurnPiecesContext, useTurnPieces, type TurnPieces } from '../transcript/turn/turn-pieces.ts'
import { SentViewChips } from '../transcript/user-message/sent-view-chips.tsx'
import { ChatScreenServicesContext } from './chat-screen-services.ts'

const RatingCard = late(async () => (await import('../feedback-cards/rating-card.tsx')).RatingCard)
const OvertakenAnswers = late(async () => (await import('../tool-cards/live-question-card.tsx')).OvertakenAnswers)
const WorkCards = late(async () => (await import('../transcript/work-cards/work-cards.tsx')).WorkCards)
const UndoReplyFiles = late(async () => (await import('../transcript/undo/undo-reply-files.tsx')).UndoReplyFiles)
const UndoableRepliesRead = late(async () => (await import('../transcript/undo/use-undoable-replies.ts')).UndoableRepliesRead)

/**
 * Stands outside the component, as openPermissions does, so that it stays the same function and
 * needs no place in a dependency list.
 */
const undoCard: TurnPieces['undoCard'] = (card) => rpcClient.workspace.chats.undoChanges.call(card)

const { output, stop } = rpcClient.workspace.chats.backgroundProcesses
/**
 * Taken from the call itself, so that the cast in onStopCommand follows the call when its input
 * changes.
 */
type StopProcess = Parameters<typeof stop.call>[0]

type LiveTranscriptProps = { chatId: ChatId; children: ReactNode; onRetry?: ConversationSends['onRetry'] }

const openPermissions = () => openSettings({ kind: 'page', tab: 'Permissions' })

/** Lets rows and cards of a live chat load their steps in full and stop what is still running. */
export function LiveTranscript({ chatId, children, onRetry }: LiveTranscriptProps) {
  const given = useTranscriptServices()
  const givenPieces = useTurnPieces()
  // An empty list of skills still counts as known. Only a missing provider leaves SentSkill out.
  const knowsSkills = useContext(SkillListContext) !== undefined
  const openScreen = useContext(WindowContext)?.openScreen
  // The given pieces come last and so replace the live ones of the same name. In the services
  // below, the order is the other way round.
  const pieces = useMemo(
    () => ({
      ChatName,
      OvertakenAnswers,
      ProjectName,
      RatingCard,
      SentChips: SentViewChips,
      TaskRead: LiveTaskRead,
      undoCard,
      UndoReplyFiles,
      WorkCards,
      ...(knowsSkills && { SentSkill }),
      ...(openScreen && { openTask: (sessionId: string) => openScreen(taskHref(sessionId, chatId)) }),
      ...givenPieces,
    }),
    [chatId, givenPieces, knowsSkills, openScreen],
  )
  const shownTask = useContext(ChatScreenServicesContext).shownTask?.(chatId)
  const commands = useChatCommands(chatId)
  // Here the live values replace the given ones, and an undefined onRetry does so too. A command
  // without ranMs is still running. One with a ranMs of 0 has ended and is left out, which is why
  // the test is for undefined and not for a falsy value.
  const services = useMemo(
    () => ({
      ...given,
      StepRead: LiveStepRead,
      openPermissions,
      onRetry,
      runningProcesses: commands.flatMap(({ command, id, ranMs, sessionId, startedAt }) =>
        ranMs === undefined ? { command, id, sessionId: sessionId as SessionId, startedAt } : [],
      ),
      ...stopServices,
    }),
    [commands, given, onRetry],
  )
  // Depends on the chat alone, so the two functions stay the same while commands start and end.
  const surface = useMemo(
    () => ({
      onStopCommand: ({ id: processId, sessionId }: ChatCommand) => {
        const stopping = stop.call({ id: chatId, processId, sessionId } as StopProcess)
        // Nobody waits for the stop, so its failure has to be caught here or it would be an
        // unhandled rejection.
        stopping.catch((cause: unknown) => toast.error('Couldn’t stop the command', { description: 'It may still be running.', cause }))
      },
      // Unlike a failed stop, a failed read is passed on to the caller, which has to handle it.
      readOutput: async ({ id: processId, sessionId }: ChatCommand) =>
        (await output.call({ id: chatId, processId, sessionId: sessionId as SessionId })).text,
    }),
    [chatId],
  )
  // UndoableRepliesRead is drawn beside the children: it gets the commands, surface and pieces,
  // but not the services or the shown task.
  return (
    <ChatCommandsContext value={commands}>
      <TranscriptSurfaceContext value={surface}>
        <TurnPiecesContext value={pieces}>
          <TranscriptServicesContext value={services}>
            <ShownTaskContext value={shownTask}>{children}</ShownTaskContext>
          </TranscriptServicesContext>
          <UndoableRepliesRead chatId={chatId} />
        </TurnPiecesContext>
      </TranscriptSurfaceContext>
    </ChatCommandsContext>
  )
}
