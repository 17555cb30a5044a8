/*
 * Lists skill folders that wait for the person's go-ahead, each with a button to load it. A single
 * mutation serves all rows: its pending state sets every button to working, and its `variables`
 * tell which folder was tried last. After a load, both this list and the list of skills are
 * fetched again.
 */
import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query'
import { SKILL_LIST_OPTIONS } from '../../chat/skills/use-skills-by-name.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { toast } from '../../../kit/ui/toast/index.ts'
import { WorkingButton } from '../../../kit/ui/working-button.tsx'
import { BlockedByMacos } from '../permissions/blocked-by-macos.tsx'
import { SettingRow, SettingsRows, SettingsSection } from '../../../common/settings/settings-section.tsx'

/** Folders that haven't been searched yet, because macOS would ask for permission. Renders nothing if there are none. */
export function SkippedSkillFolders() {
  const client = useQueryClient()
  const folders = useQuery(rpcClient.workspace.skill.skipped.queryOptions()).data ?? []
  const load = useMutation({
    // A refusal arrives as the result 'refused', not as an error. The row whose folder equals
    // `load.variables` then explains the block, until another folder is tried.
    mutationFn: (folder: string) => rpcClient.workspace.skill.loadFolder.call({ folder }),
    onError: (cause) => toast.error('Couldn’t load the skills', { cause }),
    // Runs after a refusal too. The skill list has a key of its own, so it is invalidated
    // separately. Returning the promise keeps the buttons working until both are done.
    onSuccess: () =>
      Promise.all([
        client.invalidateQueries({ queryKey: rpcClient.workspace.skill.key() }),
        client.invalidateQueries({ queryKey: SKILL_LIST_OPTIONS.queryKey }),
      ]),
  })
  if (!folders.length) return null
  return (
    <SettingsSection title="Not loaded yet">
      <SettingsRows>
        {folders.map(({ folder }) => (
          <SettingRow
            help={
              load.data === 'refused' && load.variables === folder ? (
                <BlockedByMacos pane="FilesAndFolders" />
              ) : (
                'Your Mac may ask whether Tesselwick can use this folder.'
              )
            }
            key={folder}
            title={folder}
          >
            <WorkingButton isWorking={load.isPending} onClick={() => load.mutate(folder)} size="sm" variant="outline">
              Load
            </WorkingButton>
          </SettingRow>
        ))}
      </SettingsRows>
    </SettingsSection>
  )
}
