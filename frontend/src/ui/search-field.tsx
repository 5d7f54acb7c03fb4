import { Search } from 'lucide-react'
import type { ComponentProps } from 'react'

import { TextInput } from './field'

export function SearchField({ className, ...rest }: ComponentProps<'input'>) {
  return (
    <div className={className ? `relative ${className}` : 'relative'}>
      <Search size={14} className="absolute top-[9px] left-2 text-muted-foreground" aria-hidden />
      <TextInput type="search" {...rest} className="pl-7 [&::-webkit-search-cancel-button]:hidden" />
    </div>
  )
}
