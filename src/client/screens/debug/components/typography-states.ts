/**
 * Names the typography samples in page order; the ids form the type that SPECIMENS must cover.
 */
export const typographyStates = [
  { id: 'reply', label: 'A reply' },
  { id: 'everything', label: 'Everything a reply can hold' },
  { id: 'tool-text', label: 'What a tool answered' },
  { id: 'interface', label: 'The interface’s own sizes' },
] as const
export type SpecimenId = (typeof typographyStates)[number]['id']
