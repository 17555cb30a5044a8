const NEXT_STEPS: readonly [failure: RegExp, step: string][] = [
  [/Unknown ref: /, 'The page has changed since that ref was listed: `agent-browser snapshot -i` lists those there are now.'],
  [
    /not a file input element/,
    "A page's field for files is often hidden. Name it by its kind: `agent-browser upload 'input[type=file]' <file>`.",
  ],
  [/ERR_NAME_NOT_RESOLVED/, 'No site has that name. If you mean a file, there is none at that path.'],
]

/** What an agent can do about a failure, where the program's own words leave it to guess. */
export const nextStep = (failure: string): string => NEXT_STEPS.find(([pattern]) => pattern.test(failure))?.[1] ?? ''
