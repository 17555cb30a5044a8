import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { late } from '../../late.tsx'
import { ComposerDock, DockedCard, placeAmong } from '../composer-dock/composer-dock.tsx'
import { asksInTurn } from './ask-words.ts'
import { isPermission, useOpenAsks } from './use-open-asks.ts'

const PermissionAskCard = late(async () => (await import('./permission-ask-card.tsx')).PermissionAskCard)

/** What the agent may use, asked over the reply box: one ask at a time, also of those that the chat's tasks raised. */
export function PermissionAsksFoot({ chatId }: { chatId: ChatId }) {
  const asks = asksInTurn(useOpenAsks(chatId).filter(isPermission))
  return (
    <ComposerDock first={asks.at(0)}>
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
