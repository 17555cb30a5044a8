/*
 * Draws the activity section of the settings: four rows, each with a line of help and one button.
 * The buttons open the activity screen, lead to the sharing preference, export everything, or open
 * the dialog for clearing. Only whether that dialog is open is kept here.
 */
import { useState, type ReactNode } from 'react'
import { getDefaultStore } from 'jotai'
import { openSettings, settingsModalAtom } from '../../common/modals/settings-modal.ts'
import { SettingRow, SettingsRows, SettingsSection } from '../../common/settings/settings-section.tsx'
import { useLivePreferences } from '../../common/base/use-choice.ts'
import { Button } from '../../kit/ui/button.tsx'
import { useShowActivity } from './activity-button.tsx'
import { ClearActivityDialog } from './clearing/clear-activity-dialog.tsx'
import { exportActivity } from './export-activity.ts'

type RowProps = { anchor: string; end: ReactNode; line: string }

const Row = ({ anchor, end, line }: RowProps) => (
  <SettingRow anchor={anchor} help={line}>
    {end}
  </SettingRow>
)

export function ActivitySection() {
  const [isClearing, setClearing] = useState(false)
  const showActivity = useShowActivity()
  // Undefined preferences read as allowed, the same as on the activity screen, so both places say
  // the same.
  const canChatsRead = useLivePreferences()?.shareActionsWithChats !== false
  // Called as a function and not used as a component. A component defined in here would be a new
  // type on each render, and React would then mount its button again each time.
  const button = (label: string, onClick: () => void) => (
    <Button onClick={onClick} size="sm" type="button" variant="outline">
      {label}
    </Button>
  )
  return (
    <SettingsSection title="Your activity">
      <SettingsRows>
        <Row
          anchor="see-activity"
          end={button('Open Activity', () => {
            // Closes the settings before the screen opens, so that they don't stay in front of it.
            // This writes to jotai's default store, so whatever shows the modal has to read the
            // atom from that same store.
            getDefaultStore().set(settingsModalAtom, null)
            showActivity()
          })}
          line="What you’ve done in the app, and each request to a model."
        />
        <Row
          anchor="activity-in-chats"
          end={button('Change', () => openSettings({ kind: 'row', mark: 'share-actions', tab: 'General' }))}
          line={canChatsRead ? 'Chats use it to tell which file or page you’re talking about.' : 'Chats can’t look at it right now.'}
        />
        <Row anchor="export-activity" end={button('Export CSV', exportActivity)} line="Everything in one table, ready for a spreadsheet." />
        <Row
          anchor="clear-activity"
          end={button('Clear activity…', () => setClearing(true))}
          line="Also clears recent files and the addresses the browser suggests."
        />
      </SettingsRows>
      <ClearActivityDialog onOpenChange={setClearing} open={isClearing} />
    </SettingsSection>
  )
}
