/*
 * Lays out the icons, folder glyphs and file visuals for two scenes. `Sheet` is fixed: it runs
 * through the sprite icons, the key folders, the sample names and the operating systems, and
 * repeats them at several sizes and on light ground. `Thumbnails` changes while it runs: it starts
 * as an empty scroll box and mounts its hundred rows when `show` is called on the window. Both put
 * the sprite sheet in front of the visuals, as neither scene gets it from the other.
 */
import { useState } from 'react'
import { flushSync } from 'react-dom'
import { OS_CONVENTIONS, type OperatingSystem } from '../../../shared/os-conventions.ts'
import { KEY_FOLDER_NAMES } from '../../../shared/tesselwick-folders.ts'
import { folderGlyphUrl, keyFolderGlyphUrl, outputFolderGlyphUrl } from '../icons/folder-glyph.tsx'
import { FileTypeGlyph, FileTypeIcon } from './file-type-icon.tsx'
import { FittedFileVisual, ON_LIGHT } from './file-visual.tsx'
import { FileSystemFolderGlyph } from './folder-glyph.tsx'
import { FileSystemIconSpriteSheet, glyphLabel } from './sprite-sheet.tsx'
import { SPRITE_ICONS } from './file-type-icons.ts'

/**
 * Object.keys is typed as plain strings, hence the cast. A system that is added to OS_CONVENTIONS
 * gets its own row of glyphs without a change here.
 */
const systems = Object.keys(OS_CONVENTIONS) as OperatingSystem[]
/**
 * The names are React keys in two lists, so no two may be alike. Their order counts as well: the
 * one at index 1, 'Letter to parents.docx', is drawn on the tinted row.
 */
const FILES = [
  'Coach offer 35 seats.pdf',
  'Letter to parents.docx',
  'Minutes 12 November.md',
  'Poster draft.jpg',
  'Practice track, second alto.mp3',
  'Room list.xlsx',
  'Travel insurance.zip',
  'index.html',
  'plan.pptx',
  'notes.txt',
  'Dockerfile',
  'unknown',
]

/** Everything that stands for files and folders, side by side. */
export const Sheet = () => (
  <div className="flex flex-col gap-6 bg-background p-6 text-sm">
    <FileSystemIconSpriteSheet />
    <div className="flex flex-wrap gap-4">
      {SPRITE_ICONS.map((icon) => (
        <span className="flex w-20 flex-col items-center gap-1 text-xs text-muted-foreground" key={icon.name}>
          <span className="flex items-end gap-2">
            <FileTypeGlyph icon={icon} />
            <FileTypeGlyph className="size-8" icon={icon} />
            <span className={`${ON_LIGHT} bg-white`} data-file-system-on-light>
              <FileTypeGlyph icon={icon} />
            </span>
          </span>
          {glyphLabel(icon)}
        </span>
      ))}
    </div>
    <div className="flex gap-10">
      <div className="w-72">
        <div className="flex h-7.5 items-center gap-2 px-2">
          <FileSystemFolderGlyph className="size-4" /> Photos of the hall
        </div>
        {KEY_FOLDER_NAMES.map((name) => (
          <div className="flex h-7.5 items-center gap-2 px-2" key={name}>
            <FileSystemFolderGlyph className="size-4" src={keyFolderGlyphUrl(name)} /> {name}
          </div>
        ))}
        <div className="flex h-7.5 items-center gap-2 px-2">
          <FileSystemFolderGlyph className="size-4" src={outputFolderGlyphUrl()} /> Output
        </div>
        {FILES.map((name, index) => (
          <div className={`flex h-7.5 items-center gap-2 rounded-md px-2 ${index === 1 ? 'bg-brand-soft' : ''}`} key={name}>
            <FileTypeIcon fileName={name} /> {name}
          </div>
        ))}
      </div>
      <div className="flex flex-col gap-4">
        {systems.map((os) => (
          <div className="flex items-end gap-4" key={os}>
            {[14, 36, 52].map((height) => (
              <FileSystemFolderGlyph className="w-auto" key={height} src={folderGlyphUrl(os)} />
            ))}
            {[outputFolderGlyphUrl(os), ...KEY_FOLDER_NAMES.map((name) => keyFolderGlyphUrl(name, os))].map((url) => (
              <span className="flex items-end gap-2" key={url}>
                <img alt="" src={url} style={{ height: 52 }} />
                <img alt="" src={url} style={{ height: 36 }} />
                <img alt="" src={url} style={{ height: 14 }} />
              </span>
            ))}
          </div>
        ))}
        <div className="flex items-end gap-4">
          {FILES.map((name) => (
            <FittedFileVisual box={{ width: 4.75, height: 4 }} file={{ name }} key={name} pageClassName="w-12" />
          ))}
        </div>
      </div>
    </div>
  </div>
)

/** A hundred files in a box that shows three at a time, once the test is ready for what they ask. */
export function Thumbnails() {
  // False at first, so no row is mounted and a test can set itself up before any thumbnail exists.
  const [isShown, setShown] = useState(false)
  // Each render puts a new function on the window, but the setter stays the same, so one that was
  // picked up earlier still works. Without flushSync the rows might not be in the document yet
  // when `show` returns. Calling it with false takes all rows away again.
  Object.assign(window, { show: (wanted: boolean) => flushSync(() => setShown(wanted)) })
  // The box is 64 units high and a row 20, so 3.2 rows fit: three whole ones and the edge of a
  // fourth. Each index has its own picture address, which tells apart what the rows ask for.
  return (
    <div className="h-64 w-96 overflow-y-auto bg-background" data-scroller>
      <FileSystemIconSpriteSheet />
      {isShown &&
        Array.from({ length: 100 }, (_, index) => (
          <div className="flex h-20 items-center justify-center" data-row={index} key={index}>
            <FittedFileVisual
              box={{ width: 4.75, height: 4 }}
              file={{ name: `photo ${index}.jpg`, previewImageUrl: `https://pictures.test/${index}.svg` }}
              pageClassName="w-12"
            />
          </div>
        ))}
    </div>
  )
}
