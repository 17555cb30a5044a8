/*
 * Lists skills under headings by group, and deletes one after a question. The skills are grouped,
 * laid out flat, cut to as many as the growing list allows, and grouped again for drawing. A row's
 * delete button only sets `asked`, which opens the one dialog that all rows share; the dialog then
 * deletes the skill and refreshes the list.
 */
import { useQuery, useQueryClient } from '@tanstack/react-query'
import { useState } from 'react'
import type { ListedSkill } from '../../../../../main/runtimes/skills/procedures.ts'
import { SKILL_LIST_OPTIONS } from '../../../hooks/use-skills-by-name.ts'
import { rpcClient } from '../../../rpc/client.ts'
import { DeleteWithProgressDialog } from '../../delete-with-progress.tsx'
import { Button } from '../../ui/button.tsx'
import { useGrowingList } from '../growing-list.tsx'
import { settingAnchor } from '../setting-anchor.ts'
import { SettingsRows, SettingsSection } from '../settings-section.tsx'
import { useAsk } from '../use-ask.ts'
import { groupSkills } from './group-skills.ts'
import { SkillRow } from './skill-row.tsx'
import { SkippedSkillFolders } from './skipped-skill-folders.tsx'

/** What agents know how to do, by where each skill comes from. */
export function SkillsSection() {
  // Undefined in a window that can't take a message, and then the New skill button isn't drawn.
  const ask = useAsk()
  const client = useQueryClient()
  const { data: skills } = useQuery({
    ...SKILL_LIST_OPTIONS,
    // Stands after the spread, so it replaces any `queryFn` of the shared options. The query key
    // is still the shared one, and 'always' fetches on mount even if the cached list is fresh.
    queryFn: () => rpcClient.workspace.skill.list.call(),
    refetchOnMount: 'always',
  })
  const [asked, setAsked] = useState<ListedSkill>()
  const { end, shown } = useGrowingList(skills?.length ?? 0)
  // Flat, so that the limit counts skills and not groups. With 12 shown, groups of 10 and 5 draw
  // 10 rows and 2, and a group that has no row yet has no heading either.
  const rows = groupSkills(skills ?? []).flatMap((group) => group.skills.map((skill) => ({ group, skill })))
  // Groups by the identity of the `group` object, which the rows of one group share, and keeps the
  // order in which groups are first met.
  const groups = Array.from(Map.groupBy(rows.slice(0, shown), ({ group }) => group))
  return (
    <>
      <div className="flex flex-wrap items-center gap-x-4 gap-y-2" {...settingAnchor('new-skill')}>
        <p className="min-w-0 flex-1 basis-48 text-pretty text-muted-foreground">
          What Tesselwick knows how to do beyond the basics, and where each skill comes from
        </p>
        {ask && (
          <Button onClick={() => ask('Use /skill-creator to make a skill that ')} size="sm" type="button" variant="outline">
            New skill
          </Button>
        )}
      </div>
      <SkippedSkillFolders />
      {groups.map(([{ label }, members]) => (
        <SettingsSection key={label} title={label}>
          <SettingsRows>
            {members.map(({ skill }) => (
              <SkillRow key={skill.id} onDelete={() => setAsked(skill)} skill={skill} />
            ))}
          </SettingsRows>
        </SettingsSection>
      ))}
      {end}
      <DeleteWithProgressDialog
        description="Its folder is deleted with everything in it."
        onDelete={async () => {
          // The procedure's `name` is given the skill's id. If the call fails, the error goes on
          // to the dialog and the refresh below is skipped.
          if (asked) await rpcClient.workspace.skill.delete.call({ name: asked.id })
          await client.invalidateQueries({ queryKey: SKILL_LIST_OPTIONS.queryKey })
        }}
        onOpenChange={(isOpen) => !isOpen && setAsked(undefined)}
        open={asked !== undefined}
        title="Delete this skill?"
      />
    </>
  )
}
