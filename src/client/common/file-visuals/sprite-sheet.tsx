import type { IconFamily } from '@tesselwick/shared/kinds-of-file.ts'
import type { ReactNode } from 'react'
import { fileIconId, ICON_FAMILIES, type FileIcon } from './file-type-icons.ts'

/** The outline of a page with a folded corner, which all icons share. */
const PAGE = 'M3.25 3c0-.7.55-1.25 1.25-1.25h4.6l3.65 3.6V13c0 .7-.55 1.25-1.25 1.25h-7c-.7 0-1.25-.55-1.25-1.25z'
const FOLD = 'M9 1.9v3.6h3.6'

/** The symbols on the page. */
const SIGNS: Readonly<Record<IconFamily, ReactNode>> = {
  audio: (
    <>
      <path d="M6.8 11.6V7.4l3-.6v4.2" />
      <circle cx="6" cy="11.6" r=".8" />
      <circle cx="9" cy="11" r=".8" />
    </>
  ),
  bash: <path d="m5.6 8 1.9 1.8-1.9 1.8M8.6 12h2" />,
  code: <path d="M5.5 7.8h2.6M7.2 10h3.3M5.5 12.2h2.6" />,
  database: <path d="M5.7 8.1c0-.6 1-1 2.3-1s2.300.4 2.3 1-1 1-2.3 1-2.3-.4-2.3-1zv3.5c0 .6 1 1 2.3 1s2.3-.4 2.3-1V8.1" />,
  docker: <path d="M5.3 8.4h5.4v3.6H5.3zM7.1 8.4V12M8.9 8.4V12" />,
  document: <path d="M5.5 8h5M5.5 10.2h5M5.5 12.2h2.6" />,
  file: null,
  font: <path d="M5.9 12.2 8 7.3l2.1 4.9M6.7 10.6h2.6" />,
  html: <path d="M6.9 7.9 5 9.9l1.9 2M9.1 7.9l1.9 2-1.9 2" />,
  image: (
    <>
      <circle cx="6.6" cy="7.6" r=".9" />
      <path d="m5 12 2.4-2.4L9 11l1-1 1.5 1.6" />
    </>
  ),
  json: <path d="M7.1 7.5c-1.3 0-.5 2-1.7 2.4 1.200.4.4 2.4 1.7 2.4M8.9 7.5c1.3 0 .5 2 1.7 2.4-1.200.4-.4 2.4-1.7 2.4" />,
  markdown: <path d="M7.2 7.6 6.5 12.2M9.5 7.6l-.7 4.6M5.7 8.9h4.8M5.5 10.9h4.8" />,
  pdf: <path d="M5.5 8.2h5M5.5 10.4h3" />,
  python: <path d="M9.9 8.3c-.8-1.1-3.7-1-3.700.5 0 1.8 3.800.7 3.8 2.4 0 1.5-3.1 1.6-4 .4" />,
  slides: <path d="M5.3 7.8h5.4v3.2H5.3zM8 11v1.3" />,
  svg: <path d="M5.5 12c0-2.8 1.5-4.2 5-4.2M5.5 7.8h2M10.5 12v-1.8" />,
  table: <path d="M5.5 8h5M5.5 10.5h5M8 8v4" />,
  text: <path d="M5.5 8h5M5.5 10.2h2.8M5.5 12.2h4" />,
  video: <path d="M6.7 7.7v4.2L10.2 9.8z" />,
  zip: <path d="M8 6.9v.6M8 8.7v.6M7.2 10.5h1.6v1.7H7.2z" />,
}

/** A symbol for each icon, drawn in the text colour. */
const FILE_ICON_SPRITE_SHEET = (
  <svg>
    {ICON_FAMILIES.map((family) => (
      <symbol
        fill="none"
        id={fileIconId(family)}
        key={family}
        stroke="currentColor"
        strokeLinecap="round"
        strokeLinejoin="round"
        viewBox="0 0 16 16"
      >
        <path d={PAGE} fill="currentColor" fillOpacity=".14" />
        <path d={FOLD} />
        {SIGNS[family]}
      </symbol>
    ))}
  </svg>
)

/** The label and the source of an icon for the page that lists all icons. */
export const glyphLabel = ({ name }: FileIcon): string => name.replace(fileIconId('' as IconFamily), '')
export const glyphSource = (_icon: FileIcon): string => 'file-visuals/sprite-sheet'

/** Must be rendered once in every window, because all type icons refer to its symbols. */
export const FileSystemIconSpriteSheet = () => (
  <div aria-hidden hidden>
    {FILE_ICON_SPRITE_SHEET}
  </div>
)
