/*
 * Decides which page of the folder step is shown and connects its buttons to the flow. The state
 * lives in `useFolderFlow`: pages send events or start work through its controls, and the page is
 * then derived again from the flow and the setup facts.
 */
import type { SetupStepProps } from '../../frame/setup-screen.tsx'
import { SetupPageSwitch } from '../../frame/page-switch.tsx'
import { WelcomePage } from '../welcome-page.tsx'
import { ChoosePage } from './choose-page.tsx'
import { LostFolderPage } from './lost-folder-page.tsx'
import { MovingPage } from './moving-page.tsx'
import { useFolderFlow } from './use-folder-flow.ts'

/**
 * Lost and Welcome share a depth because both are starting points, and the folder page leads back
 * to whichever applies.
 */
const DEPTHS = { lost: 0, welcome: 0, choose: 1, moving: 2 }
/** The picture shared by Welcome and the folder page, which packs Welcome's pages into the folder. */
const WORK = 'work'
const PICTURES: Partial<Record<keyof typeof DEPTHS, string>> = { welcome: WORK, choose: WORK }

/** Sets the workspace's folder, whether it is the first one, a different one, or one that was lost. */
export function FolderStep({ facts, hold, isNewStepOnly, onContinue }: SetupStepProps) {
  const { hasChats, hasWorkspace, lostFolder, testedBefore } = facts
  // The flow's reducer reads this for its initial state only, so a later change doesn't restart
  // the flow.
  const isFirst = !lostFolder && !testedBefore && !isNewStepOnly
  const controls = useFolderFlow({ hasWorkspace, hold, isFirst, onContinue })
  const { flow, placeAt, pickFolder, send, waitsForStart } = controls
  // A lost folder covers the flow's own page until `lostPast` is set. Moving is exempt, so that
  // reopening the folder shows its progress.
  const page = lostFolder && !flow.lostPast && flow.page.kind !== 'moving' ? 'lost' : flow.page.kind
  const back = lostFolder ? ('backToLost' as const) : isFirst ? ('backToWelcome' as const) : undefined
  return (
    <SetupPageSwitch depth={DEPTHS[page]} page={page} picture={PICTURES[page]}>
      {page === 'lost' && lostFolder && (
        <LostFolderPage
          lost={lostFolder}
          onChoose={() => pickFolder({ lost: true, opens: true })}
          onFound={controls.takeFound}
          onOpen={() => {
            send({ type: 'openedLost' })
            // Returning the promise keeps the lost page's attempt busy until placing has ended.
            return placeAt(lostFolder.path)
          }}
          onStartOver={() => send({ type: 'startOver' })}
        />
      )}
      {page === 'welcome' && <WelcomePage onStart={() => send({ type: 'start' })} />}
      {page === 'choose' && <ChoosePage controls={controls} hasChats={hasChats} onBack={back && (() => send({ type: back }))} />}
      {flow.page.kind === 'moving' && (
        <MovingPage hasChats={hasChats} how={flow.page.how} restarts={hasWorkspace} waitsForStart={waitsForStart} />
      )}
    </SetupPageSwitch>
  )
}
