/*
 * Lists skills that can't be used, each with its reason and a button that shows where it is. The
 * list comes from one query, and `useShowFolder` supplies both the button's label and its action.
 */
import { useQuery } from '@tanstack/react-query'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { SettingRow, SettingsRows, SettingsSection } from '../../../common/settings/settings-section.tsx'
import { Button } from '../../../kit/ui/button.tsx'
import { useShowFolder } from '../use-show-folder.ts'

/** The workspace's own skills in which a mistake keeps agents from using them. Renders nothing if there are none. */
export function BrokenSkills() {
  const { label, show } = useShowFolder()
  // With 'always', coming back to the page fetches again even if the cached list still counts as
  // fresh, so a skill mended meanwhile drops out.
  const skills = useQuery({ ...rpcClient.workspace.skill.broken.queryOptions(), refetchOnMount: 'always' }).data ?? []
  if (!skills.length) return null
  return (
    <SettingsSection title="Can’t be used yet">
      <SettingsRows>
        {skills.map(({ name, path, reason }) => (
          <SettingRow help={reason} key={path} title={name}>
            <Button onClick={() => show(path)} size="sm" type="button" variant="outline">
              {label}
            </Button>
          </SettingRow>
        ))}
      </SettingsRows>
    </SettingsSection>
  )
}
