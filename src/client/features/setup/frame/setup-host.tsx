import type { SetupFacts, SetupState } from '@tesselwick/shared/setup.ts'
import { useAtom, useSetAtom } from 'jotai'
import { useEffect, useLayoutEffect, useRef, useState, type KeyboardEvent, type MouseEvent, type SyntheticEvent } from 'react'
import { setupUpAtom } from '../../../common/base/setup-up.ts'
import { useHoldWindow } from '../../../kit/hooks/use-hold-window.ts'
import { cn } from '../../../kit/tools/cn.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { late } from '../../../kit/ui/late.tsx'
import { BarRow } from '../../../common/base/bar-row.tsx'
import { focusScreenHome } from '../../../kit/keyboard-focus/screen-home.ts'
import type { SetupScreenProps } from './setup-screen.tsx'
import { heldSetupStepAtom, sendSetup, useFinishSetup, useSetupState, type HeldStep } from './setup-state.ts'

const SetupScreen = late(async () => (await import('./setup-screen.tsx')).SetupScreen)

/** After this long the layer is removed, even if its fade never ran. */
const FADE_MS = 300

type Shown = Pick<SetupScreenProps, 'backTo' | 'facts' | 'isNewStepOnly' | 'step'>

/** The step to show: the one being held, or else the current one. */
function shownStep(state: SetupState | null, held: HeldStep | null): Shown | null {
  const step = held?.step ?? state?.step
  if (!state || !step) return null
  return {
    step,
    isNewStepOnly: held?.isNewStepOnly ?? state.isNewStepOnly,
    backTo: state.step === step ? state.back : null,
    facts: state.facts,
  }
}

/** Shows first-run setup over the whole window, and blocks the window until the last step is done. */
export function SetupHost() {
  const state = useSetupState()
  const [held, setHeld] = useAtom(heldSetupStepAtom)
  const finish = useFinishSetup()
  const shown = shownStep(state, held)
  const drawn = useFading(shown)
  const isUp = shown !== null
  useHoldWindow(isUp)
  useSetupUp(isUp)
  if (!drawn) return null

  const letGo = <Input,>(run: (input: Input) => Promise<unknown>) => {
    return (input: Input) => {
      setHeld(null)
      sendSetup(run(input))
    }
  }
  const { isNewStepOnly, step } = drawn
  return (
    <div
      className={cn(
        'absolute inset-0 z-40 flex flex-col bg-shell text-foreground transition-opacity duration-300 motion-reduce:transition-none',
        !isUp && 'pointer-events-none opacity-0',
      )}
      data-setup
      inert={!isUp}
      onClickCapture={leaveOutSecond}
      onKeyDownCapture={leaveOutHeld}
    >
      <BarRow />
      <SetupScreen
        {...drawn}
        answer={letGo((answered) => rpcClient.setup.answer.call({ step: answered }))}
        back={letGo((left) => rpcClient.setup.back.call({ step: left }))}
        finish={finish}
        hold={() => setHeld({ step, isNewStepOnly })}
      />
    </div>
  )
}

/**
 * The next page has its Continue button in the same place. A double click, or holding Enter, would answer that page before the person has
 * seen it.
 */
const leaveOutSecond = (event: MouseEvent) => event.detail > 1 && leaveOut(event)
const leaveOutHeld = (event: KeyboardEvent) => event.repeat && event.key === 'Enter' && leaveOut(event)
function leaveOut(event: SyntheticEvent) {
  event.preventDefault()
  event.stopPropagation()
}

/** The current step, or for a moment the previous one while it fades out. */
function useFading(shown: Shown | null): Shown | null {
  const [last, setLast] = useState(shown)
  if (shown && !isSame(shown, last)) setLast(shown)
  const isOver = shown === null && last !== null
  useEffect(() => {
    if (!isOver) return undefined
    const timer = setTimeout(() => setLast(null), matchMedia('(prefers-reduced-motion: reduce)').matches ? 0 : FADE_MS)
    return () => clearTimeout(timer)
  }, [isOver])
  return shown ?? last
}

const isSame = (one: Shown, other: Shown | null) =>
  one.step === other?.step &&
  one.isNewStepOnly === other.isNewStepOnly &&
  one.backTo === other.backTo &&
  one.facts === (other.facts as SetupFacts)

/** Tells the rest of the window whether setup is open, and returns the focus to the app once it is over. */
function useSetupUp(isUp: boolean) {
  const setUp = useSetAtom(setupUpAtom)
  const wasUp = useRef(false)
  useLayoutEffect(() => {
    setUp(isUp)
    if (wasUp.current && !isUp) focusScreenHome({ leaving: true })
    wasUp.current = isUp
  }, [isUp, setUp])
}
