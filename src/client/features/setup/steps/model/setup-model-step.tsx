/*
 * Offers the models of the last connection and hands the picked one over to be saved, together
 * with the callback that moves setup on. The choice hook holds the list, its loading state and the
 * saving; this component turns them into the footer's look and the page's title.
 */
import { useState } from 'react'
import { CONNECT_NAMES } from '../../../../common/providers/connect-providers.ts'
import { MainModelList } from '../../../../common/models/main-model/main-model-list.tsx'
import { MAIN_MODEL_TITLE, useMainModelChoice } from '../../../../common/models/main-model/use-main-model-choice.ts'
import { SetupFooter } from '../../frame/setup-footer.tsx'
import type { SetupStepProps } from '../../frame/setup-screen.tsx'
import { SetupPage } from '../../setup-page.tsx'
import { BrandTile, SubscriptionMark } from '../choose-ai/brand-tile.tsx'
import { lastConnection } from '../choose-ai/last-connection.ts'

/** Asks for the model of new chats, from those just connected. */
export function SetupModelStep({ onBack, onContinue }: Pick<SetupStepProps, 'onBack' | 'onContinue'>) {
  // Read at mount and then kept, so a later change of the shared ref doesn't swap the list under
  // the person.
  const [connection] = useState(lastConnection.current)
  const choice = useMainModelChoice(connection)
  // Without a sign-in connection this is undefined: the hero is left out and the title is the
  // general one.
  const plan = connection?.kind === 'sign-in' ? connection.provider : undefined
  // Loading is tested first, because the list may still be empty then. After that, a filled list
  // gives 'primary' and an empty one 'quiet'.
  return (
    <SetupPage
      align="center"
      footer={
        <SetupFooter
          next={choice.isLoading ? 'off' : choice.models.length ? 'primary' : 'quiet'}
          onBack={onBack}
          onContinue={() => void choice.save(onContinue)}
          pending={choice.isSaving}
        />
      }
      hero={
        plan && (
          <BrandTile>
            <SubscriptionMark provider={plan} />
          </BrandTile>
        )
      }
      subtitle={choice.subtitle}
      title={plan ? `Pick your main ${CONNECT_NAMES[plan]} model` : MAIN_MODEL_TITLE}
    >
      <MainModelList choice={choice} />
    </SetupPage>
  )
}
