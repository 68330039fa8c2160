/*
 * Defines the cards for files and web content: a PDF, an image, a document draft, a link preview
 * and an attachment. Except for the PDF, each gives defineCard a face function that arranges its
 * props with the parts of the kit. The PDF card instead gives a component, because its code is
 * loaded on demand and needs a Suspense boundary around it. Names, sizes and dates are plain
 * sample texts and are not read from a real file.
 */
import { FilePen, Image, Link, Paperclip } from 'lucide-react';
import { lazy, Suspense } from 'react';
import landscape from '@/assets/samples/sample-landscape.jpg';
import { text } from '../registry/define-entry.ts';
import { defineCard, type Texts } from './define-card.tsx';
import { BRAND, Caption, FaintBox, Frame, Headline, MetaRows, Pills, Remark } from './kit.tsx';

/**
 * React's lazy expects a module with a default export, so the named export is wrapped in an object
 * that has one. The import runs when the card is first rendered, which keeps the PDF code from
 * loading along with the other cards.
 */
const PdfCard = lazy(async () => ({ default: (await import('./pdf-card.tsx')).PdfCard }));

export const pdfCard = defineCard<Texts<'filename'>>({
  id: 'pdf',
  name: 'PDF Document',
  description: 'Inline preview of a made-up invoice, drawn by the PDF renderer, with page navigation',
  // The boundary must enclose the lazy component, since React shows the fallback of the nearest
  // one above it until the import is done.
  component: (props) => (
    <Suspense fallback={<Caption>Loading PDF...</Caption>}>
      <PdfCard {...props} />
    </Suspense>
  ),
  props: { filename: text('Invoice_INV-2026-0847.pdf', 'Filename', 'document.pdf') },
  variants: [{ name: 'Invoice', description: 'A made-up invoice of two pages', props: {} }],
});

export const imageCard = defineCard<Texts<'filename' | 'dimensions' | 'alt'>>({
  id: 'image',
  name: 'Image',
  description: 'Inline image display with a drawn landscape',
  // The width and height give the browser the proportions before the picture has loaded, so the
  // card does not jump, while "w-full" sets the size on screen. The dimensions in the tag are a
  // separate text, so a new picture means changing both.
  face: ({ filename, dimensions, alt }) => ({
    icon: Image,
    title: filename,
    tag: dimensions,
    actions: { 'Copy Image': 'Copy', Download: 'Download', 'Open Fullscreen': 'Fullscreen' },
    body: (
      <Frame>
        <img src={landscape} alt={alt} width={800} height={533} className="w-full" />
      </Frame>
    ),
  }),
  props: {
    filename: text('alpine-sunrise.jpg', 'Filename', 'photo.jpg'),
    dimensions: text('800 x 533', 'Dimensions', '1920x1080'),
  },
  mockData: () => ({ alt: 'Mountain landscape' }),
  variants: [
    { name: 'Landscape', description: 'A drawing of mountains', props: { alt: 'Alpine sunrise above the clouds' } },
  ],
});

export const documentCard = defineCard<Texts<'title' | 'format' | 'content'> & { tags: string[] }>({
  id: 'document',
  name: 'Document Draft',
  description: 'Rich document card for Zorva/Notion/Blog',
  // The header always says "Document", and the title of the draft is the headline in the body.
  // Remark keeps line breaks, so the "\n\n" in the samples shows as a blank line between
  // paragraphs.
  face: ({ title, format, content, tags }) => ({
    icon: FilePen,
    title: 'Document',
    tag: format,
    brandColor: BRAND.notion,
    actions: { Copy: 'Copy', 'Export Markdown': 'Export MD', 'Save to Zorva': 'Save' },
    body: (
      <>
        <Headline className="text-[15px]">{title}</Headline>
        <Remark>{content}</Remark>
        <Pills labels={tags} />
      </>
    ),
  }),
  props: {
    title: text('Engineering Guidelines', 'Document title', 'Title'),
    format: text('Markdown', 'Format', 'markdown'),
  },
  // An empty list of tags is valid, as Pills then draws nothing.
  mockData: () => ({ content: 'Document content here...', tags: [] }),
  variants: [
    {
      name: 'RFC',
      description: 'Technical RFC',
      props: {
        title: 'RFC: One queue for background work',
        content:
          'Three services each run a timer of their own, and each loses its work at a restart.\n\nWe propose one durable queue, with retries and a page that shows what is waiting.',
        tags: ['rfc', 'architecture', 'backend'],
      },
    },
    {
      name: 'Blog Post',
      description: 'Blog draft',
      props: {
        title: 'How our build went from nine minutes to two',
        format: 'Blog Post',
        content:
          'We used to fetch coffee after every push.\n\nThen we measured, and found that most of the time went into work whose result nobody read.',
        tags: ['engineering', 'devtools', 'dx'],
      },
    },
  ],
});

/**
 * The domain is a prop of its own and is not taken from the url, so a sample has to keep the two
 * in step.
 */
export const linkCard = defineCard<Texts<'url' | 'title' | 'description' | 'domain'> & { imageAlt?: string }>({
  id: 'link',
  name: 'Link Preview',
  description: 'Rich link preview with OG metadata',
  // The box at the top shows the alternative text itself and loads no picture. It is left out when
  // imageAlt is missing or empty. There is no tag, since the domain already serves as the title.
  face: ({ url, title, description, domain, imageAlt }) => ({
    icon: Link,
    title: domain,
    actions: { 'Copy Link': 'Copy', 'Save Bookmark': 'Save', Open: 'Open' },
    body: (
      <>
        {imageAlt && (
          <FaintBox className="grid h-[128px] place-items-center">
            <Caption>{imageAlt}</Caption>
          </FaintBox>
        )}
        <Headline>{title}</Headline>
        <Remark>{description}</Remark>
        <Caption className="truncate font-mono [font-variant-ligatures:none]">{url}</Caption>
      </>
    ),
  }),
  props: { url: text('https://example.com', 'URL', 'https://...') },
  mockData: () => ({ title: 'Page Title', description: 'Description', domain: 'example.com' }),
  variants: [
    {
      name: 'Documentation',
      description: 'Docs link',
      props: {
        url: 'https://docs.example.com/plotwren/start',
        title: 'Plotwren — Charts in a few lines',
        description: 'Install the library and draw your first chart in five minutes.',
        domain: 'docs.example.com',
        imageAlt: 'Plotwren documentation banner',
      },
    },
    {
      name: 'No Image',
      description: 'Link without preview image',
      props: {
        url: 'https://code.example.com/ren-h/tidyrow',
        title: 'tidyrow — A cleaner for CSV files',
        description: 'Finds doubled and broken rows before your import does.',
        domain: 'code.example.com',
      },
    },
  ],
});

/**
 * The id becomes "action-card-file" in the registry, which differs from the name of the constant.
 */
export const attachmentCard = defineCard<Texts<'filename' | 'size' | 'type' | 'uploadedAt'>>({
  id: 'file',
  name: 'File Attachment',
  description: 'File metadata card with download actions',
  // The size is shown twice, as the tag and in the rows. Download stands last among the actions
  // because SampleCard makes the last button the primary one.
  face: ({ filename, size, type, uploadedAt }) => ({
    icon: Paperclip,
    title: filename,
    tag: size,
    actions: { 'Share Link': 'Share', Open: 'Open', Download: 'Download' },
    body: <MetaRows rows={{ Type: type, Size: size, Uploaded: uploadedAt }} />,
  }),
  props: { filename: text('Q1_Report.pdf', 'Filename', 'file.pdf'), size: text('2.4 MB', 'File size', '2.4 MB') },
  mockData: () => ({ type: 'File', uploadedAt: 'Today' }),
  variants: [
    {
      name: 'PDF Report',
      description: 'PDF document',
      props: { filename: 'Q1_2026_Report.pdf', type: 'PDF Document', uploadedAt: 'Feb 9, 2026 at 3:15 PM' },
    },
    {
      name: 'Zip Archive',
      description: 'Compressed archive',
      props: {
        filename: 'assets-v2.1.0.zip',
        size: '156 MB',
        type: 'ZIP Archive',
        uploadedAt: 'Feb 8, 2026 at 11:00 AM',
      },
    },
  ],
});
