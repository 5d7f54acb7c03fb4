import {
  Database,
  File,
  FileArchive,
  FileCode,
  FileCog,
  FileImage,
  FileKey,
  FileMusic,
  FilePlay,
  FileSymlink,
  FileTerminal,
  FileText,
  Folder,
  type LucideIcon,
} from 'lucide-react'

import { classes } from '@/ui/classes'

import type { Entry } from './side'

const kinds: [LucideIcon, string][] = [
  [FileArchive, '7z bz2 deb gz iso jar rar rpm tar tgz xz zip zst'],
  [FileCode, 'c cpp css go h htm html java js jsx lua mjs php pl py rb rs ts tsx xml'],
  [FileCog, 'cfg cnf conf env ini json service toml yaml yml'],
  [FileImage, 'avif bmp gif ico jpeg jpg png svg tiff webp'],
  [FileKey, 'asc cer crt csr gpg key p12 pem ppk pub'],
  [FileMusic, 'flac m4a mp3 ogg opus wav'],
  [FilePlay, 'avi mkv mov mp4 webm'],
  [FileTerminal, 'bash fish sh zsh'],
  [FileText, 'csv doc docx log md odt pdf rst txt'],
  [Database, 'db dump sql sqlite'],
]

const byEnding = new Map(kinds.flatMap(([icon, endings]) => endings.split(' ').map(ending => [ending, icon])))

type Kind = Pick<Entry, 'name' | 'isDir' | 'isLink'>

export function FileIcon({ entry: { name, isDir, isLink } }: { entry: Kind }) {
  const ending = /\.([^.]+)$/.exec(name)?.[1]?.toLowerCase()
  const Icon = isDir ? Folder : isLink ? FileSymlink : (byEnding.get(ending ?? '') ?? File)
  return (
    <Icon
      size={16}
      strokeWidth={1.75}
      className={classes('shrink-0', isDir ? 'fill-primary/25 text-primary' : 'opacity-70')}
      aria-hidden
    />
  )
}
