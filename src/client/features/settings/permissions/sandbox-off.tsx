/*
 * Turns the reason for a missing sandbox into a settings section. The reason picks a title and
 * line from one table, whose type demands words for each `SandboxOff` value. Windows gets the
 * explanation alone, while the other reasons add a button for sending a report and the switch. The
 * switch reads its state from the live preferences and sends changes through RPC.
 */
import type { SandboxOff } from '../../../../../main/shell/sandbox/wrap.ts'
import { conditionReport } from '../../../common/problem-reports/requests.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { SendReportButton } from '../../feedback/report-error-button.tsx'
import { SettingRow, SettingsRows, SettingsSection, SettingSwitch } from '../../../common/settings/settings-section.tsx'
import { WordsWithCommands } from '../../providers/add/words-with-commands.tsx'
import { useChoice, useLivePreferences } from '../../../common/base/use-choice.ts'

/** Why programs aren't restricted to the person's folders, and how to change that. */
const WORDS: Record<SandboxOff, { title: string; line: string }> = {
  'did-not-start': {
    title: 'The sandbox didn’t start',
    line: 'It keeps agents’ programs inside the folders you allow. Restart Tesselwick to try it again.',
  },
  'no-seatbelt': {
    title: 'This Mac has no sandbox',
    line: 'Without one, Tesselwick can’t keep agents’ programs inside the folders you allow.',
  },
  'no-bubblewrap': {
    title: 'The sandbox isn’t installed',
    line: 'Install “bubblewrap” with your system’s software installer, then restart Tesselwick. It keeps agents’ programs inside the folders you allow.',
  },
  'user-namespaces-closed': {
    title: 'This computer doesn’t let the sandbox start',
    line: 'It keeps agents’ programs inside the folders you allow. Your system’s settings keep it from starting.',
  },
  windows: {
    title: 'Agents’ programs can open any folder',
    line: 'On Windows, Tesselwick can’t keep agents’ programs inside the folders you allow. Its own tools stay inside them.',
  },
}

/**
 * The line break sets the command apart from the sentence before it. The browser test looks for
 * the command as an exact text, so it has to end up in an element of its own.
 */
const howToOpen = (command: string) => `To let it start, run this in a terminal, then restart Tesselwick.\n${command}`

/** Explains why there is no sandbox for programs on this computer, with a switch that lets them run anyway. */
export function SandboxOffSection({ openedBy, reason }: { openedBy: string | undefined; reason: SandboxOff }) {
  // Undefined until the preferences arrive. Until then the switch is drawn as off and pending, so
  // that “off” doesn't pass for the person's actual choice. The command is added to the help only
  // for `user-namespaces-closed` and only if `openedBy` is given; otherwise the plain line is
  // shown.
  const preferences = useLivePreferences()
  const { isPending, set } = useChoice(rpcClient.preferences.setRunProgramsWithoutSandbox)
  const { line, title } = WORDS[reason]
  const help = reason === 'user-namespaces-closed' && openedBy ? <WordsWithCommands text={`${line} ${howToOpen(openedBy)}`} /> : line
  return (
    <SettingsSection title="Programs">
      <SettingsRows>
        <SettingRow help={help} title={<span className="text-warning-ink">{title}</span>}>
          {reason !== 'windows' && (
            <SendReportButton request={(onSent) => conditionReport({ condition: 'sandbox-off', onSent, title })} size="sm" />
          )}
        </SettingRow>
        {reason !== 'windows' && (
          <SettingSwitch
            anchor="programs-without-sandbox"
            help="They can then read and change everything you can, whatever you choose below."
            isOn={preferences?.runProgramsWithoutSandbox ?? false}
            isPending={isPending || !preferences}
            onChange={(enabled) => set({ enabled })}
          />
        )}
      </SettingsRows>
    </SettingsSection>
  )
}
