import type { IconName } from '../widgets/Icon.tsx'

type FileKind = 'image' | 'pdf' | 'word' | 'sheet' | 'slide' | 'archive' | 'text' | 'other'

const KINDS: readonly (readonly [kind: FileKind, extensions: string])[] = [
  ['image', 'png jpg jpeg gif webp bmp svg avif ico'],
  ['pdf', 'pdf'],
  ['word', 'doc docx rtf odt'],
  ['sheet', 'xls xlsx csv ods'],
  ['slide', 'ppt pptx odp'],
  ['archive', 'zip rar 7z tar gz tgz bz2 xz'],
  ['text', 'md markdown txt log json yml yaml xml htm html css js jsx ts tsx py java go rs c cpp h sh bat cmd ps1 sql'],
]

const KIND_OF_EXTENSION = new Map(
  KINDS.flatMap(([kind, extensions]) => extensions.split(' ').map((extension) => [extension, kind] as const)),
)

export const FILE_KIND_ICONS: Readonly<Record<FileKind, IconName>> = {
  image: 'image',
  pdf: 'file-text',
  word: 'file-pen',
  sheet: 'sheet',
  slide: 'slides',
  archive: 'archive',
  text: 'file',
  other: 'clip',
}

/** By the last extension alone: `backup.tar.gz` is an archive because of its `gz`. */
export function fileKindOf(name: string | undefined): FileKind {
  const extension = /\.([^.]+)$/.exec(name ?? '')?.[1]?.toLowerCase()
  return KIND_OF_EXTENSION.get(extension ?? '') ?? 'other'
}

/**
 * The store puts a time and a random mark before a file's own name, which is all that people want to see. The whole is
 * part of an address, where a percent sign is written as `%25`.
 */
export function splitStoredName(name: string): [stamp: string, ownName: string] {
  const stamp = /^\d{13}_[0-9a-f]{8}_(?=.)/.exec(name)?.[0] ?? ''
  return [stamp, name.slice(stamp.length).replaceAll('%25', '%')]
}

/** `图片 2：登录页.png → /home/…`: tells the agent where a picture lies, and is noise to a person who sees the chip. */
const IMAGE_LINE = /^\s*图片\s*\d*\s*[：:].*(?:→|->)\s*(?:[a-z]:[\\/]|\\\\|\/|~[\\/])/i

/** A task's detail as people read it. */
export function stripImageLines(text: string | undefined): string {
  return (text ?? '')
    .split('\n')
    .filter((line) => !IMAGE_LINE.test(line))
    .join('\n')
    .trim()
}
