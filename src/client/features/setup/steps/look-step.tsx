/*
 * Lets the person pick a theme, then shows the closing page of setup. One flag in `LookStep`
 * switches between the two, and if only new steps are being shown, the closing page is skipped. A
 * theme takes effect as soon as it is picked, by click or arrow key, so continuing has nothing
 * left to save. Both buttons on the closing page finish setup, and one of them then opens the
 * login.
 */
import { useState, type KeyboardEvent } from 'react'
import { flushSync } from 'react-dom'
import { useReducedMotion } from '../../../kit/hooks/use-reduced-motion.ts'
import { applyThemeClass, type Theme } from '../../../common/base/initial-theme.ts'
import { useTheme } from '../../../common/base/theme-provider.tsx'
import { SetupFooter } from '../frame/setup-footer.tsx'
import { SetupPageSwitch } from '../frame/page-switch.tsx'
import type { SetupStepProps } from '../frame/setup-screen.tsx'
import { SetupPage } from '../setup-page.tsx'
import { ThemeOptionButton } from './theme-option-button.tsx'
import { openLogin } from '../../../common/modals/login-modal.ts'
import { useLiveUser } from '../../../common/base/use-live-user.ts'
import { BrandMark } from '../../../kit/ui/brand-mark.tsx'
import { Button } from '../../../kit/ui/button.tsx'

/**
 * The order matters: `walk` uses a position in this list to find the matching radio button on the
 * page.
 */
const THEMES: readonly { label: string; value: Theme }[] = [
  { label: 'Light', value: 'light' },
  { label: 'Dark', value: 'dark' },
  { label: 'System', value: 'system' },
]
const STEPS: Partial<Record<string, number>> = { ArrowRight: 1, ArrowDown: 1, ArrowLeft: -1, ArrowUp: -1 }

/** Chooses the theme, and ends setup. Only finishing counts as an answer, so someone who quits earlier returns to this step. */
export function LookStep({ facts, isNewStepOnly, onBack, onContinue, onFinish }: SetupStepProps) {
  const [isAllSet, setAllSet] = useState(false)
  return (
    <SetupPageSwitch depth={isAllSet ? 1 : 0} page={isAllSet ? 'all-set' : 'look'}>
      {isAllSet ? (
        <AllSetPage hasAI={facts.hasUsableAI} onFinish={onFinish} />
      ) : (
        <LookPage onBack={onBack} onContinue={isNewStepOnly ? onContinue : () => setAllSet(true)} />
      )}
    </SetupPageSwitch>
  )
}

function LookPage({ onBack, onContinue }: Pick<SetupStepProps, 'onBack' | 'onContinue'>) {
  const { theme, setTheme } = useTheme()
  const prefersStill = useReducedMotion()
  // A copy of the theme that `pick` can update at a moment of its choosing, inside the transition.
  const [picked, setPicked] = useState(theme)

  function pick(value: Theme) {
    const apply = () => {
      applyThemeClass(value)
      // The browser captures the new look once this callback is done. Without `flushSync`, React
      // could render the new selection too late to be part of it.
      flushSync(() => setPicked(value))
    }
    // Without a transition if the person prefers reduced motion, if nothing changes, or if the
    // browser doesn't support it.
    if (prefersStill || value === picked || !('startViewTransition' in document)) apply()
    // If the person chooses again during the transition, the new one replaces it. That rejects this promise.
    else void document.startViewTransition(apply).finished.catch(() => {})
    setTheme(value)
  }
  function walk(event: KeyboardEvent<HTMLDivElement>) {
    const step = STEPS[event.key]
    // Keys other than the arrows, such as Tab, keep their usual effect.
    if (!step) return
    event.preventDefault()
    const place = THEMES.findIndex(({ value }) => value === picked)
    // Wraps around at both ends. Adding the length avoids a negative index: left from Light is (0
    // - 1 + 3) % 3 = 2, System, and right from System is (2 + 1 + 3) % 3 = 0, Light.
    const next = (place + step + THEMES.length) % THEMES.length
    event.currentTarget.querySelectorAll<HTMLElement>('[role=radio]')[next].focus()
    pick(THEMES[next].value)
  }
  return (
    <SetupPage
      align="center"
      footer={<SetupFooter onBack={onBack} onContinue={onContinue} />}
      subtitle="You can change this any time in Settings"
      title="Pick a theme"
    >
      <div aria-label="Theme" className="flex flex-wrap justify-center gap-5" onKeyDown={walk} role="radiogroup">
        {THEMES.map(({ label, value }) => (
          <ThemeOptionButton isSelected={picked === value} key={value} label={label} onSelect={() => pick(value)} value={value} />
        ))}
      </div>
    </SetupPage>
  )
}

/** The first word of the account's name. Undefined if the name is empty. */
const firstNameOf = (name: string | undefined): string | undefined => name?.trim().split(/\s+/)[0] || undefined

/** The last page. Without a model the app can't answer yet, so the page leads to connecting one. */
function AllSetPage({ hasAI, onFinish }: { hasAI: boolean; onFinish: () => void }) {
  // Undefined while the user is loading or if the name is blank. The title then leaves the name
  // out.
  const firstName = firstNameOf(useLiveUser().data?.name)
  const connect = () => {
    // Setup is finished first, so it doesn't depend on what the person does in the login.
    onFinish()
    openLogin()
  }
  // Only the main button carries `data-way-on`. The other gets undefined rather than false,
  // because React would write false out as an attribute, and a selector for its presence would
  // still match.
  return (
    <SetupPage
      align="center"
      className="setup-rises-after"
      footer={<SetupFooter next="none" />}
      hero={
        <div className="setup-rises">
          <BrandMark size={88} />
        </div>
      }
      {...(hasAI
        ? { subtitle: 'Welcome to Tesselwick', title: firstName ? `You’re all set, ${firstName}!` : 'You’re all set!' }
        : { subtitle: 'Tesselwick needs an AI model.', title: 'One thing is left' })}
    >
      <div className="flex flex-wrap justify-center gap-2">
        {!hasAI && (
          <Button className="px-4.5" data-way-on onClick={connect} type="button" variant="brand">
            Connect a model
          </Button>
        )}
        <Button className="px-4.5" data-way-on={hasAI || undefined} onClick={onFinish} type="button" variant={hasAI ? 'brand' : 'outline'}>
          Open Tesselwick
        </Button>
      </div>
    </SetupPage>
  )
}
