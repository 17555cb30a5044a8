import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { late } from '../../../../kit/ui/late.tsx'
import { ComposerDock, DockedCard, placeAmong } from '../composer-dock/composer-dock.tsx'
import { asksInTurn } from './asks-in-turn.ts'
import { isPermission, useOpenAsks } from './use-open-asks.ts'

const PermissionAskCard = late(async () => (await import('./permission-ask-card.tsx')).PermissionAskCard)

/** The permissions that the agent asks for, shown above the reply box one at a time. Includes those of the chat's tasks. They can wait behind a question. */
export function PermissionAsksFoot({ chatId, isWaiting }: { chatId: ChatId; isWaiting: boolean }) {
  const asks = asksInTurn(useOpenAsks(chatId).filter(isPermission))
  return (
    <ComposerDock first={isWaiting ? undefined : asks.at(0)}>
      {(ask, isLeaving) => {
        const count = isLeaving ? 1 : asks.length
        return (
          <DockedCard count={count}>
            <PermissionAskCard ask={ask} chatId={chatId} place={placeAmong(count)} />
          </DockedCard>
        )
      }}
    </ComposerDock>
  )
}
