// The sentence for each failure, by its code. Codes come from the platform or from our own checks.
import { MARK } from '../../../shared/error-mark.ts';
import { isUnsure } from '../../shared/unanswered.ts';
import { errorText, readFailure } from '../host/index.ts';
import { t } from './words.ts';

const PREFILL = 'The fill proposal did not complete. Existing values are unchanged. You can retry.';
const DEPENDENT = 'Keep dependent fields with the same recipient. Review the field condition.';
const ACTIVE_CONTENT =
  'The file contains formulas or active content. Save a copy containing text values only.';

const ERRORS: Readonly<Record<string, string>> = {
  required_field: 'Complete this field.',
  invalid_phone: 'Enter a phone number with 7-15 digits. A country prefix is optional.',
  invalid_number: 'Enter a valid number.',
  invalid_text: 'This value is too long or invalid.',
  intake_locked_prefill_unavailable:
    'This template has fixed fields requiring prefill. Use personal delivery or remove the locks before enabling public intake.',
  invalid_field_policy: 'Check the ranges, file formats and field rules.',
  invalid_locked_field: 'Only an independent data field can have a fixed value.',
  locked_field: 'This value is set by the business. Submit a correction request if needed.',
  locked_prefill_missing: 'Fill every fixed field before saving.',
  attachment_format_not_allowed: "Choose a file in one of this field's allowed formats.",
  request_already_open: 'There is already an open request. Refresh to view it.',
  request_already_resolved: 'This request has already been answered. Refresh the list.',
  request_limit: 'No more requests can be added to this contract.',
  invalid_bulk_action: 'Choose an action from the list.',
  search_query_too_short: 'Enter at least two characters to search.',
  invalid_field_link:
    'Choose an independent source field of the same type and recipient, without visibility conditions.',
  linked_value_conflict: 'Linked values do not match. Update the source answer.',
  field_has_dependents: 'Other fields depend on this field. Unlink them or include them in the deletion.',
  replacement_pages_mismatch:
    'To preserve field positions, the replacement PDF must have the same page count.',

  invalid_csv: 'The CSV is invalid. Check headers, quotes and equal column counts in every row.',
  bulk_file_too_large: 'Upload a file up to 1 MB.',
  bulk_size_invalid: 'The file must contain headers and between 1 and 200 customers.',
  library_limit: 'This library is full. Remove unused items before saving another.',
  export_too_large: 'Filter to at most 2,000 contracts before exporting answers.',
  invalid_pdf: 'Unable to read this PDF. Export it again as a PDF and upload the new copy.',
  signer_name_required: 'Enter your name before signing.',
  invalid_prefill: 'Check the prefilled field values.',
  recipient_already_signed: 'This recipient has already signed. No new link is needed.',
  no_email_reminder_recipient:
    'No email invitation is available to remind. Share a personal link with the recipient.',
  invalid_signing_options: 'Choose a signing access method.',
  invalid_delivery_settings: 'Check copy addresses and WhatsApp settings.',
  whatsapp_sender_unavailable:
    'The WhatsApp sender is unavailable in this account. Reconnect it or disable the WhatsApp copy.',
  whatsapp_templates_unavailable: 'Templates could not be loaded. Please retry.',
  whatsapp_copy_template_unavailable:
    'The WhatsApp template is unavailable. Choose an approved template with one link variable.',
  copy_address_not_allowed: 'For this contract, copies are sent to the verified email address.',
  annotation_image_invalid: 'Choose a PNG or JPEG image up to 1 MB.',
  annotation_invalid: 'Check the image or link details and their position in the document.',

  evidence_export_limit: 'This selection is too large for one download. Select fewer contracts.',
  invalid_evidence_selection: 'Select between 1 and 20 completed contracts.',
  not_completed: 'Evidence packages are available only for completed contracts.',
  prefill_unavailable: PREFILL,
  prefill_suggestions_invalid: PREFILL,
  prefill_information_required: 'Add the deal details.',
  prefill_fields_required: 'Define form fields before filling deal details.',
  analysis_unavailable: 'Review not completed',
  invalid_lifecycle: 'Review the contract dates and obligations.',
  choose_end_or_duration: 'Choose an end date or a duration in months, not both.',
  effective_date_required: 'Set a term start date.',
  contract_end_required: 'Set a term end to track renewal.',
  invalid_timezone: 'Choose a valid time zone, such as Asia/Jerusalem.',
  analysis_evidence_invalid: 'The analysis sources could not be verified. You can retry.',
  analysis_document_too_large: 'This packet is too large for one analysis. Split it into smaller documents.',
  portfolio_limit_reached:
    'More than 1,000 tracked contracts. A complete export is not available in this view.',
  invalid_tags: 'Add up to 20 tags, up to 60 characters each.',
  invalid_date: 'Choose a valid date.',
  invalid_reminder_interval: 'Choose an interval between 0 and 30 days.',

  title_required: 'Add a contract title.',
  recipients_required: 'Add at least one recipient.',
  invalid_email: 'Check recipient email addresses.',
  duplicate_or_unnamed_recipient: 'Name every recipient and use a separate email address for each.',
  documents_required: 'Add a document to the contract.',
  fields_required: 'The contract needs between 1 and 500 fields.',
  invalid_field_assignment: 'Assign fields to a signer or approver.',
  invalid_condition: DEPENDENT,
  conditional_dependency_must_be_same_signer_unconditional: DEPENDENT,
  invalid_field_page: 'To align, select fields on the same document page.',
  invalid_field_bounds: 'A field extends beyond the page. Adjust its position or size.',
  signer_required: 'Add at least one signer.',
  cc_cannot_have_fields: 'A copy-only recipient cannot fill fields.',

  webhook_url_unsafe: 'Enter a public, secure HTTPS endpoint.',
  document_format_unsupported: 'This format is unsupported. Convert to PDF or DOCX, or paste the content.',
  text_file_requires_utf8: 'Save the text file as UTF-8 or paste its content.',
  document_text_missing: 'No text was found. You can paste the content manually.',
  active_document_not_supported: 'The file contains unsupported active content. Save a standard PDF copy.',
  document_size_limit: 'The document is too large. Split it or reduce its size.',
  copy_rate_limited: 'A copy was sent recently. Try again in a few minutes.',
  field_review_required: 'Review and accept the suggested fields before saving.',
  field_detection_unavailable:
    'Field detection did not complete. Retry without losing fields you already edited.',
  invalid_field_suggestions: 'The field suggestions were invalid. Retry or add fields manually.',

  signing_link_expired:
    'This link or session expired. Reopen your invitation or ask the sender for a new link.',
  document_changed_reload: 'Signing details changed. Refresh and review the document again.',
  draft_changed_reload: 'The draft changed in another window. Reopen it.',
  permission_denied: 'You do not have permission for this action.',
  contracts_disabled: 'Contracts are currently disabled.',
  contracts_certificate_missing: 'A platform signing certificate must be configured before sending.',
  required_signature_missing: 'Add a required signature field for every signer.',
  review_required: 'Review the filled document before signing.',
  ceremony_not_active: 'This request is closed or cancelled. Contact the sender.',
  upload_unsigned_original: 'Upload the unsigned original; this PDF already has a digital signature.',

  intake_unavailable: 'This link is unavailable. Contact the business that shared it.',
  intake_rate_limited: 'The request limit was reached. Please try again later.',
  intake_single_signer_required: 'A public link requires a template with exactly one signer.',
  option_import_invalid: 'The file could not be read. Check the selected column and sheet.',
  option_list_limit_reached: 'The option library has reached its limit of 1,000 lists.',
  option_import_format: 'Choose a CSV or XLSX file.',
  option_import_formulas: ACTIVE_CONTENT,
  option_import_active_content: ACTIVE_CONTENT,
  option_import_text_required: 'Format imported cells as text to preserve their exact values.',
  option_import_too_large: 'The import is too large. Use up to 1 MB, 1,000 rows and 20 columns.',
  option_list_values_invalid: 'Enter 1 to 100 distinct options, up to 150 characters each.',
  signing_password_length: 'Choose a password between 8 and 128 characters.',
  signing_password_configuration_unavailable: 'Additional password setup is currently unavailable.',

  field_text_does_not_fit:
    'The text does not fit the field. Shorten it or ask the sender to enlarge the field.',

  // codes that the app itself creates with `problem`: repeating the same step wouldn't help
  invalid_expiry: 'Choose between 1 and 365 days to complete signing.',
  empty_file: 'This file is empty. Choose another one.',
  contact_name_required: 'Enter a name for the contact.',
  key_not_shown: 'The new key didn’t arrive. If it’s listed below, revoke it, then create another.',
  secret_not_shown:
    'No answer came back, so this may have been saved. If you still need its secret, choose “Generate a new verification secret” and save again.',
  page_not_shown: 'This page isn’t shown yet. Load it before you add fields.',
};

/** The code of a failure. `failure` is an error, or a code from one of the platform's answers. */
export function codeOf(failure: unknown): string {
  const { message } = Object(failure) as { message?: unknown };
  return String(message || (typeof failure === 'string' ? failure : ''))
    .replace(/^Error invoking remote method '[^']*': (Error: )?/, '')
    .replace(MARK, '')
    .trim();
}

/** An error of the app's own checks. `code` is a key of `ERRORS`. */
export const problem = (code: string) => new Error(code);

export function errorWords(failure: unknown): string {
  if (isUnsure(failure)) return errorText(failure);
  const code = codeOf(failure);
  const [base = '', ...detail] = code.split(':');
  if (base === 'invalid_checkbox' && detail.length === 2)
    return t('Row {row}, “{column}”: use true, false, 1 or 0.', { row: detail[0], column: detail[1] });
  const known = [code, base].find((one) => Object.hasOwn(ERRORS, one));
  if (known !== undefined) return t(ERRORS[known]!);
  // `ERRORS` lacks this code, so a general sentence is shown, such as for a missing network
  return errorText(failure, readFailure(failure).status >= 500 ? undefined : tryAgain());
}

const tryAgain = () => t('The action could not be completed. ') + t('Retry');

/** Whether a failed request may have been carried out: without an answer, or if the platform itself failed. */
export const mayHaveBeenDone = (failure: unknown) => {
  const { status } = readFailure(failure);
  return !status || status >= 500;
};
