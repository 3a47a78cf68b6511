import { useState } from 'react';
import type { CopyPlace } from '../../../controls/working-copy.ts';
import { useWorkingCopy } from '../../kit/index.ts';
import { emptyContactImport, type ContactImportForm } from './contact-import.ts';

const typed = ({ file: _, ...form }: ContactImportForm) => form;

/** What the owner has typed in an import form, stored on this computer. A chosen file isn't stored with it. */
export function useContactImport(place: CopyPlace, list = '') {
  const [file, setFile] = useState<File | null>(null);
  const copy = useWorkingCopy(place, () => ({ ...typed(emptyContactImport), list }));
  return {
    copy,
    form: { ...copy.value, file } as ContactImportForm,
    change(next: ContactImportForm) {
      setFile(next.file);
      copy.change(typed(next));
    },
  };
}
