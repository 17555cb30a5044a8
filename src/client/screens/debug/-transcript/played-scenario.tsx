import type { Scenario } from '../-scenarios/frame.ts'
import { ReplayPicker } from './replay-picker.tsx'
import { Viewer } from './viewer.tsx'

/** One scenario with its player, and a menu with the others. */
export const PlayedScenario = ({ scenario }: { scenario: Scenario }) => (
  <>
    <ReplayPicker id={scenario.id} name={scenario.name} />
    {scenario.frames.length ? (
      <Viewer key={scenario.id} scenario={scenario} />
    ) : (
      <p className="p-6 text-sm text-muted-foreground">Nothing was said in this chat yet.</p>
    )}
  </>
)
