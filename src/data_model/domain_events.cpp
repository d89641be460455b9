/*
 * Builds the list of domain events from a compact table, in which each row holds a subject and a
 * short notation of what can happen to it. On the first request the rows are expanded: entriesOf
 * splits the notation into entries, describe turns each one into a sentence, and versionedType
 * completes its type. The result is kept and shared by later calls, so the table is the place to
 * add or change an event.
 */
#include "data_model/domain_events.h"

#include <fmt/format.h>

#include "base/text.h"
#include "data_model/notation.h"
#include "data_model/patterns.h"

namespace pelora::data_model {

namespace {

// What can happen to one subject. Without a text of its own an event reads "An invoice was created",
// "An invoice status changed". All that have no final stop come about in the same way, which is added.
struct Subject {
  // The type is the first part of the event type, and the noun carries its own article because it
  // opens the sentence. The noun may stay empty only where every event of the row has a text
  // ending in a full stop, since describe then never reads it.
  std::string_view product, name, type, noun, events;
};
// A name may occur twice, as ShopOrder does for shop.order and shop.payment, so it doesn't
// identify a row; the types differ.
constexpr Subject subjects[] = {
    {"shared", "DataAsset", "data.asset", "",
     "materialized `A logical data asset materialization completed successfully.`"},
    {"shared", "DatasetCustom", "data.dataset", "",
     R"(created `A custom dataset was created and registered as a logical data asset.`,
       updated `A custom dataset and its logical data asset registration were updated.`,
       deleted `A custom dataset and its logical data asset registration were archived.`)"},
    {"shared", "DataSource", "data.source", "",
     R"(created `An external or internal data source was created and registered.`,
       updated `A data source and its logical data asset registration were updated.`,
       deleted `A data source and its logical data asset registration were archived.`)"},
    {"erp", "Item", "erp.item", "An ERP item", "created, updated"},
    {"erp", "Customer", "erp.customer", "An ERP customer", "created, updated"},
    {"erp", "Contact", "erp.contact", "An ERP contact", "created, updated"},
    {"erp", "Ticket", "erp.ticket", "An ERP ticket", "created, updated, status_changed"},
    {"erp", "SalesOrder", "erp.salesorder", "A sales order", "created, updated, status_changed"},
    {"erp", "PurchaseOrder", "erp.purchaseorder", "A purchase order", "created, updated, status_changed"},
    {"erp", "Invoice", "erp.invoice", "An invoice", "created, updated, status_changed"},
    {"erp", "Shipment", "erp.shipment", "A shipment", "created, updated, status_changed"},
    {"erp", "ShopProduct", "shop.product", "A shop product",
     R"(created, updated, bundle_upserted `An item and its shop product details were upserted together.`,
       published, unpublished, categories_changed `A shop product category assignment changed`,
       tags_changed `A shop product tag assignment changed`, price_changed,
       stock_changed `A shop product stock level changed`, attribute_changed, variant_changed,
       media_added `Shop product media was added`)"},
    {"erp", "ShopOrder", "shop.order", "A shop order", "status_changed"},
    {"erp", "ShopCart", "shop.cart", "", R"(item_added `An item was added to a shopping cart.`,
       item_updated `A shopping cart item quantity changed.`,
       item_removed `An item was removed from a shopping cart.`, cleared `A shopping cart was cleared.`)"},
    {"erp", "ShopOrder", "shop.payment", "", "completed `A shop order payment completed.`"},
    {"erp", "ShopReview", "shop.review", "A shop review",
     "approved, rejected, responded `A shop review received an administrator response.`"},
    {"shared", "Document", "pelora.document", "A Pelora document",
     "created, updated, status_changed, published, unpublished, archived"},
    {"shared", "DocumentSpace", "pelora.document_space", "A Pelora document space", "created, updated"},
    {"shared", "DocumentCategory", "pelora.document_category", "A Pelora document category", "created, updated"},
    {"shared", "DocumentComment", "pelora.document_comment", "A Pelora document comment", "created, updated, resolved"},
    {"shared", "Mention", "pelora.mention", "", "created `A user was mentioned in a Pelora document comment.`"},
    {"shared", "DocumentLink", "pelora.document_link", "A Pelora document link", "created"},
    {"shared", "DocumentTag", "pelora.document_tag", "A Pelora document tag",
     R"(created, assigned `A tag was assigned to a Pelora document.`,
       unassigned `A tag was removed from a Pelora document.`)"},
    {"shared", "DocumentApproval", "pelora.document_approval", "",
     R"(requested `Approval was requested for a Pelora document.`,
       approved `A Pelora document approval was granted.`,
       rejected `A Pelora document approval was rejected.`)"},
    {"shared", "WorkflowExecution", "workflow.execution", "",
     R"(completed `A workflow execution completed successfully.`,
       failed `A workflow execution reached a terminal failure.`,
       cancelled `A workflow execution was cancelled.`)"},
};

// The final full stop decides: a text that has one is returned unchanged, while any other, written
// or generated, gets the common ending. "Shop product media was added" thus becomes "Shop product
// media was added through the domain action surface."
std::string describe(const Subject& subject, const Entry& event) {
  std::string text(event.text);
  if (text.ends_with(".")) return text;
  if (text.empty()) {
    // The part before "_changed" names what changed: price_changed on "A shop product" gives "A
    // shop product price changed", whereas published gives "A shop product was published".
    auto changed = event.name.find("_changed");
    text = changed == event.name.npos ? fmt::format("{} was {}", subject.noun, event.name)
                                      : fmt::format("{} {} changed", subject.noun, event.name.substr(0, changed));
  }
  // The ending brings the full stop with it, so a text in the table must leave out its own to
  // receive it.
  return text + " through the domain action surface.";
}

}  // namespace

const std::vector<DomainEvent>& domainEvents() {
  // Built once, on the first call, and initialised safely even if several threads arrive together.
  // The returned reference stays valid until the static is destroyed at program exit.
  static const auto events = [] {
    std::vector<DomainEvent> all;
    for (const auto& subject : subjects) {
      for (const auto& event : entriesOf(subject.events)) {
        // Subject type and event name are joined by a dot before the version is added, as in
        // erp.invoice.status_changed.
        all.push_back({versionedType(fmt::format("{}.{}", subject.type, event.name)), std::string(subject.product),
                       std::string(subject.name), describe(subject, event)});
      }
    }
    return all;
  }();
  return events;
}

// Trims first, so that surrounding blanks neither end up in the type nor hide that it is empty.
std::string versionedType(std::string_view eventType) {
  eventType = text::trim(eventType);
  std::string type(eventType);
  // An empty type stays empty instead of turning into a bare ".v1", and a type in which the
  // eventVersion pattern finds a match keeps the version it came with.
  if (type.empty() || re2::RE2::PartialMatch(type, patterns().eventVersion)) return type;
  return type + ".v1";
}

}  // namespace pelora::data_model
