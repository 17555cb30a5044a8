/*
 * Fetches the skill list, groups it by source and shows as many rows as the growing list allows so
 * far. Above the groups come the folders not loaded yet and the skills that can't be used, each
 * from its own query. Deleting a skill or undoing that calls `refresh`, which marks the list as
 * stale, and the new data flows through the same grouping again.
 */
import { useQuery, useQueryClient } from '@tanstack/react-query'
import { SKILL_LIST_OPTIONS } from '../../chat/skills/use-skills-by-name.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { BUNDLED_SOURCES } from '../../../../shared/skill-sources.ts'
import { Button } from '../../../kit/ui/button.tsx'
import { useGrowingList } from '../growing-list.tsx'
import { settingAnchor } from '../../../common/settings/setting-anchor.ts'
import { SettingsRows, SettingsSection } from '../../../common/settings/settings-section.tsx'
import { RevealPath } from '../storage/reveal-path.tsx'
import { useAsk } from '../use-ask.ts'
import { BrokenSkills } from './broken-skills.tsx'
import { deleteSkill } from './delete-skill.ts'
import { groupSkills } from './group-skills.ts'
import { SkillRow } from './skill-row.tsx'
import { SkippedSkillFolders } from './skipped-skill-folders.tsx'

/**
 * If the skills are in more folders than this, as when they are linked from all over the computer, the heading doesn't list them. Each
 * skill's menu still shows its own.
 */
const MOST_FOLDERS = 4

/** The agents' skills, grouped by source. */
export function SkillsSection() {
  const ask = useAsk()
  const client = useQueryClient()
  // The query key comes from `SKILL_LIST_OPTIONS`, so this list shares its cache entry with other
  // users of that key. `queryFn` and `refetchOnMount` stand after the spread, so they win over
  // values in it.
  const { data: skills } = useQuery({
    ...SKILL_LIST_OPTIONS,
    queryFn: () => rpcClient.workspace.skill.list.call(),
    refetchOnMount: 'always',
  })
  // `deleteSkill` calls this without waiting, so the promise is dropped here.
  const refresh = () => void client.invalidateQueries({ queryKey: SKILL_LIST_OPTIONS.queryKey })
  // Counts skills, not groups, to match the rows that are cut off below. `end` has to be rendered
  // after the last group.
  const { end, shown } = useGrowingList(skills?.length ?? 0)
  // Grouping comes before the cut, so the order and each group's `dirs` are based on the full
  // list. Each row carries its group along so that the groups can be rebuilt.
  const rows = groupSkills(skills ?? []).flatMap((group) => group.skills.map((skill) => ({ group, skill })))
  // Rows of one group hold the same object, so it works as the key, and the map keeps their order.
  // With groups of 3 and 5 skills and `shown` at 5, the first group has its 3 rows and the second
  // has 2. A group with no row yet gets no heading.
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
      <BrokenSkills />
      {groups.map(([{ dirs, label }, members]) => (
        <SettingsSection key={label} title={label}>
          {!BUNDLED_SOURCES.has(members[0].skill.source) && dirs.length <= MOST_FOLDERS && (
            <div className="-mt-1 grid justify-items-start text-xs text-muted-foreground">
              {dirs.map((dir) => (
                <RevealPath allowWrap hideIcon key={dir} path={dir} />
              ))}
            </div>
          )}
          <SettingsRows>
            {members.map(({ skill }) => (
              <SkillRow key={skill.id} onDelete={() => void deleteSkill(skill, refresh)} skill={skill} />
            ))}
          </SettingsRows>
        </SettingsSection>
      ))}
      {end}
    </>
  )
}
